import type { PluginViewState } from '@halvek/shared/domain/plugin';
import { LayoutGrid } from 'lucide-react';
import { useShallow } from 'zustand/react/shallow';
import { MenuButton, MenuItem } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { IconAction } from './actions.tsx';
import { pluginViewIcon } from './pluginViewIcon.ts';
import { selectShownViews, usePluginViews } from './pluginViews.ts';

/** With more views than these, one menu holds them all. */
export const MAX_INLINE_PLUGIN_VIEWS = 3;

/** The ways to the screens of the plug-ins. */
export function PluginViewActions() {
  const t = useText();
  const views = usePluginViews(useShallow(selectShownViews));
  const current = useApp((state) => (state.screen === 'pluginView' ? state.activePluginView : null));
  const openPluginView = useApp((state) => state.openPluginView);

  const items = views.map((view: PluginViewState) => ({
    key: `${view.pluginId}/${view.viewId}`,
    icon: pluginViewIcon(view.icon),
    label: t('workspacebar.pluginView', { plugin: view.pluginName, view: view.title }),
    active: current?.pluginId === view.pluginId && current.viewId === view.viewId,
    onClick: () => openPluginView(view.pluginId, view.viewId),
  }));
  if (items.length === 0) return null;
  if (items.length <= MAX_INLINE_PLUGIN_VIEWS) {
    return (
      <div className="bar-group">
        {items.map(({ key, ...item }) => (
          <IconAction key={key} {...item} />
        ))}
      </div>
    );
  }
  return (
    <div className="bar-group">
      <MenuButton
        label={t('plugins.views.more')}
        icon={<LayoutGrid className="icon" />}
        aria-current={items.some(({ active }) => active) ? 'page' : undefined}
      >
        {items.map(({ key, icon: Icon, label, active, onClick }) => (
          <MenuItem key={key} checked={active} onClick={onClick}>
            <Icon className="icon" />
            <span className="truncate">{label}</span>
          </MenuItem>
        ))}
      </MenuButton>
    </div>
  );
}
