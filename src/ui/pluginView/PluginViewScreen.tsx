import { ExternalLink, RotateCw, SlidersHorizontal } from 'lucide-react';
import { createElement, useEffect, useState } from 'react';
import { pluginViewIcon, usePluginViews } from '../frame/index.ts';
import { BackButton, Badge, Button, ipcMessage, NativeHole, Problem, RequestButton } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { rememberPlace, showPane } from '../store/panes.ts';
import { useText } from '../texts.ts';

const ignored = () => {}; // the next report does it again

/** The page of a plug-in, which the main process lays over the place that is kept free here. */
export function PluginViewScreen() {
  const t = useText();
  const active = useApp((state) => state.activePluginView);
  if (!active) return <p className="empty flex-1">{t('plugins.views.none')}</p>;
  return <ActiveView key={`${active.pluginId}/${active.viewId}`} {...active} />;
}

function ActiveView({ pluginId, viewId }: { pluginId: string; viewId: string }) {
  const t = useText();
  const setScreen = useApp((state) => state.setScreen);
  const workspaceId = useApp((state) => state.activeWorkspaceId);
  const view = usePluginViews(({ views }) => views.find((one) => one.pluginId === pluginId && one.viewId === viewId));
  const [error, setError] = useState<string | null>(null);
  const available = view?.available ?? false;
  const reason = view?.reason ?? 'not_running';

  useEffect(() => {
    let isCurrent = true;
    evu.plugins.openView(pluginId, viewId).then(
      (state) => isCurrent && usePluginViews.getState().apply(state),
      (failure: unknown) => isCurrent && setError(ipcMessage(failure)),
    );
    return () => {
      isCurrent = false;
      setError(null);
    };
  }, [pluginId, viewId, available]);

  const openInPane = () => {
    const isStillThere = rememberPlace();
    return evu.plugins
      .openViewInPane({ pluginId, viewId, workspaceId: workspaceId! })
      .then(({ paneId }) => (isStillThere() ? showPane(paneId) : undefined))
      .catch((failure: unknown) => setError(ipcMessage(failure)));
  };

  return (
    <div className="flex min-h-0 min-w-0 flex-1 flex-col">
      <header className="panel-head border-line border-b">
        <BackButton onClick={() => setScreen('cockpit')} />
        {createElement(pluginViewIcon(view?.icon ?? null), { className: 'icon accent' })}
        <span className="cut">
          {view?.pluginName ?? pluginId} · <strong>{view?.title ?? viewId}</strong>
        </span>
        {view && (
          <Badge accent={available ? 'var(--color-online)' : 'var(--color-warn)'}>
            {t(available ? 'plugins.views.available' : `plugins.views.unavailable.${reason}`)}
          </Badge>
        )}
        <RequestButton
          size="xs"
          className="ml-auto"
          disabled={!available}
          icon={<RotateCw className="icon icon-12" />}
          request={() => evu.plugins.reloadView(pluginId, viewId)}
        >
          {t('plugins.views.reload')}
        </RequestButton>
        {view?.canOpenInPane && workspaceId && (
          <Button size="xs" title={t('plugins.views.openInPaneHint')} onClick={openInPane}>
            <ExternalLink className="icon icon-12" />
            {t('plugins.views.openInPane')}
          </Button>
        )}
      </header>
      <Problem className="px-4 py-2">{error}</Problem>
      {available ? (
        <NativeHole
          className="bg-base"
          report={(bounds, visible) => void evu.plugins.setViewBounds(pluginId, viewId, bounds, visible).catch(ignored)}
        />
      ) : (
        <div className="empty flex-1">
          <b>{t(`plugins.views.unavailable.${reason}`)}</b>
          <p>{t(`plugins.views.unavailableHint.${reason}`)}</p>
          <Button variant="outline" onClick={() => setScreen('plugins')}>
            <SlidersHorizontal className="icon" />
            {t('plugins.views.configure')}
          </Button>
        </div>
      )}
    </div>
  );
}
