import type { InstalledPlugin, PluginCatalogEntry, PluginIntegrationStatus } from '@halvek/shared/domain/plugin';
import { Download, Puzzle, ShieldCheck } from 'lucide-react';
import { useEffect, useState } from 'react';
import { ExtensionTile, ExtensionTiles, InstalledBadge, ListPage, Tags } from '../extensions/parts.tsx';
import { useInstallerWords } from '../extensions/useInstall.ts';
import { Badge, Button, Centered, ipcMessage, Problem, Tabs } from '../kit/index.ts';
import { useApp } from '../store/app.ts';
import { useText } from '../texts.ts';
import { ImportPanel } from './ImportPanel.tsx';
import { InstalledRow } from './InstalledRow.tsx';

const statusKey = (pluginId: string, integrationId: string) => `${pluginId}:${integrationId}`;
const byKey = (statuses: PluginIntegrationStatus[]) =>
  Object.fromEntries(statuses.map((status) => [statusKey(status.pluginId, status.integrationId), status]));

/** Plug-ins to install, and those installed. */
export function PluginsScreen() {
  const t = useText();
  const words = useInstallerWords();
  const catalog = useApp((state) => state.pluginCatalog);
  const installed = useApp((state) => state.installedPlugins);
  const upsertInstalledPlugin = useApp((state) => state.upsertInstalledPlugin);
  const removeInstalledPlugin = useApp((state) => state.removeInstalledPlugin);
  const [tab, setTab] = useState<'catalog' | 'installed'>('catalog');
  const [busyId, setBusyId] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [statuses, setStatuses] = useState(byKey([]));

  useEffect(() => {
    Promise.all([evu.plugins.catalog(), evu.plugins.list(), evu.plugins.integrationStatus()]).then(
      ([{ entries }, { plugins }, listed]) => {
        useApp.getState().setPluginCatalog(entries);
        useApp.getState().setInstalledPlugins(plugins);
        setStatuses((pushed) => ({ ...byKey(listed.statuses), ...pushed })); // those may be newer than the list
      },
      (failure: unknown) => setError(ipcMessage(failure)), // what is known stays on the screen
    );
    return evu.plugins.onIntegrationStatus((status) => setStatuses((known) => ({ ...known, ...byKey([status]) })));
  }, []);

  // The marketplace's client installs without this screen. Other records stay as they are, and their forms with them.
  useEffect(
    () =>
      evu.events.onStatePatch(({ plugins = [] }) => {
        const known = useApp.getState().installedPlugins;
        for (const plugin of plugins) {
          const isSame = (old: InstalledPlugin) =>
            old.pluginId === plugin.pluginId && old.installedAt === plugin.installedAt;
          if (!known.some(isSame)) upsertInstalledPlugin(plugin);
        }
      }),
    [upsertInstalledPlugin],
  );

  const act = async (id: string, request: () => Promise<void>) => {
    setBusyId(id);
    setError(null);
    await request().catch((failure: unknown) => setError(words(ipcMessage(failure))));
    setBusyId(null);
  };
  const keep = ({ plugin }: { plugin: InstalledPlugin }) => upsertInstalledPlugin(plugin);

  return (
    <ListPage title={t('plugins.title')} subtitle={t('plugins.subtitle')}>
      <Tabs
        label={t('plugins.title')}
        options={[
          { value: 'catalog', label: t('plugins.tabCatalog') },
          {
            value: 'installed',
            label: t('plugins.tabInstalled') + (installed.length > 0 ? ` · ${installed.length}` : ''),
          },
        ]}
        value={tab}
        onChange={setTab}
      />
      <Problem>{error}</Problem>
      {tab === 'catalog' ? (
        <>
          {catalog.length === 0 && (
            <Centered
              icon={<Puzzle className="icon" />}
              title={t('plugins.catalogEmpty')}
              hint={t('plugins.catalogEmptyHint')}
            />
          )}
          <ExtensionTiles>
            {catalog.map((entry) => (
              <CatalogTile
                key={entry.entryId}
                entry={entry}
                installed={installed.some(({ manifest }) => manifest.id === entry.id)}
                busy={busyId === entry.entryId}
                onInstall={() => act(entry.entryId, () => evu.plugins.installFromCatalog(entry.entryId).then(keep))}
              />
            ))}
          </ExtensionTiles>
        </>
      ) : (
        <>
          {installed.length === 0 && (
            <Centered icon={<Puzzle className="icon" />} title={t('plugins.installedEmpty')} />
          )}
          <ul className="grid grid-cols-1 gap-2 empty:hidden">
            {installed.map((plugin) => {
              const { pluginId, enabled } = plugin;
              return (
                <InstalledRow
                  key={pluginId}
                  plugin={plugin}
                  busy={busyId === pluginId}
                  statusOf={(integrationId) => statuses[statusKey(pluginId, integrationId)]}
                  onToggle={() => act(pluginId, () => evu.plugins.setEnabled(pluginId, !enabled).then(keep))}
                  onRemove={() =>
                    act(pluginId, () => evu.plugins.remove(pluginId).then(() => removeInstalledPlugin(pluginId)))
                  }
                  onSave={(settings) => evu.plugins.setSettings({ pluginId, settings }).then(keep)}
                  onRestart={async (integrationId) => {
                    const { status } = await evu.plugins.integrationRestart({ pluginId, integrationId });
                    setStatuses((known) => ({ ...known, ...byKey([status]) }));
                  }}
                />
              );
            })}
          </ul>
          <ImportPanel />
        </>
      )}
    </ListPage>
  );
}

interface CatalogTileProps {
  entry: PluginCatalogEntry;
  installed: boolean;
  busy: boolean;
  onInstall: () => void;
}

function CatalogTile({ entry, installed, busy, onInstall }: CatalogTileProps) {
  const t = useText();
  const foot = (
    <>
      <span className="mono faint grow">v{entry.version}</span>
      {installed ? (
        <InstalledBadge>{t('plugins.installed')}</InstalledBadge>
      ) : (
        <Button variant="outline" size="xs" disabled={busy} onClick={onInstall}>
          <Download className="icon icon-12" />
          {t(busy ? 'plugins.installing' : 'plugins.install')}
        </Button>
      )}
    </>
  );
  return (
    <ExtensionTile foot={foot}>
      <div className="row min-h-5">
        <span className="dim text-11 cut grow">{t('plugins.byAuthor', { author: entry.author })}</span>
        {entry.verified && (
          <Badge accent="var(--color-online)">
            <ShieldCheck className="icon icon-12" />
            {t('plugins.verified')}
          </Badge>
        )}
      </div>
      <h2>{entry.name}</h2>
      <p>{entry.description}</p>
      <Tags tags={entry.tags} />
    </ExtensionTile>
  );
}
