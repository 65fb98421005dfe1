import type { InstalledPlugin, PluginIntegrationStatus } from '@halvek/shared/domain/plugin';
import { Network, Puzzle, SlidersHorizontal } from 'lucide-react';
import { createElement, useState } from 'react';
import { RemoveButton, Warnings } from '../extensions/parts.tsx';
import { pluginViewIcon } from '../frame/index.ts';
import { Badge, Button, Disclosure } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { capitalize, contributesSummary, usesBridge } from './manifest.ts';
import { PluginIntegrationStatusView } from './PluginIntegrationStatusView.tsx';
import { PluginSettingsForm } from './PluginSettingsForm.tsx';

const PART = 'border-line grid grid-cols-1 gap-3 border-t py-2';

interface InstalledRowProps {
  plugin: InstalledPlugin;
  busy: boolean;
  statusOf: (integrationId: string) => PluginIntegrationStatus | undefined;
  onToggle: () => void;
  onRemove: () => Promise<void>;
  onSave: (settings: Record<string, string>) => Promise<void>;
  onRestart: (integrationId: string) => Promise<void>;
}

export function InstalledRow({ plugin, busy, statusOf, onToggle, onRemove, onSave, onRestart }: InstalledRowProps) {
  const t = useText();
  const openPluginView = useApp((state) => state.openPluginView);
  const [settingsOpen, setSettingsOpen] = useState(false);
  const { pluginId, manifest, enabled } = plugin;
  const { views = [], settings = [], integrations = [] } = manifest.contributes;
  return (
    <li className="card grid-cols-1 gap-0 px-4 py-1" aria-label={manifest.name}>
      <div className="flex items-start gap-3 py-2">
        <Puzzle className={`icon mt-1 ${enabled ? 'accent' : 'faint'}`} />
        <div className="grow grid grid-cols-1 gap-1">
          <div className="row min-h-6">
            <strong className="cut text-13" title={manifest.name}>
              {manifest.name}
            </strong>
            <span className="mono faint">v{manifest.version}</span>
            <Badge>{t(`plugins.origin${capitalize(plugin.origin.kind)}`)}</Badge>
            <Badge accent={enabled ? 'var(--color-online)' : undefined}>
              {t(enabled ? 'plugins.statusEnabled' : 'plugins.statusDisabled')}
            </Badge>
          </div>
          {manifest.description && <p className="wrap-anywhere">{manifest.description}</p>}
          <p className="dim text-11">{contributesSummary(t, manifest)}</p>
          {usesBridge(manifest) && (
            <p className="row warn text-11" title={t('plugins.bridgeAccessHint')}>
              <Network className="icon icon-12" />
              {t('plugins.bridgeAccess')}
            </p>
          )}
          <Warnings warnings={plugin.warnings} />
          {enabled && views.length > 0 && (
            <div className="row wrap mt-1">
              {views.map(({ id, title, icon = null }) => (
                <Button key={id} variant="outline" size="xs" onClick={() => openPluginView(pluginId, id)}>
                  {createElement(pluginViewIcon(icon), { className: 'icon icon-12' })}
                  {t('plugins.views.open', { view: title })}
                </Button>
              ))}
            </div>
          )}
        </div>
        <Button variant="outline" size="xs" disabled={busy} onClick={onToggle}>
          {t(enabled ? 'plugins.disable' : 'plugins.enable')}
        </Button>
        <RemoveButton
          label={t('plugins.remove')}
          confirm={t('plugins.removeConfirm')}
          disabled={busy}
          remove={onRemove}
        />
      </div>
      {settings.length > 0 && (
        <div className={PART}>
          <Disclosure open={settingsOpen} onChange={setSettingsOpen}>
            <SlidersHorizontal className="icon icon-12" />
            {t('plugins.settingsTitle')}
          </Disclosure>
          {settingsOpen && <PluginSettingsForm declared={settings} stored={plugin.settings} onSave={onSave} />}
        </div>
      )}
      {integrations.map(({ id, name }) => (
        <div key={id} className={PART}>
          <PluginIntegrationStatusView name={name} status={statusOf(id)} onRestart={() => onRestart(id)} />
        </div>
      ))}
    </li>
  );
}
