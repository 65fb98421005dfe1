import path from 'node:path';
import type { PluginOrigin } from '@halvek/shared/domain/plugin';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { openExternal } from '../../runtime/openExternal.ts';
import type { Window } from '../../runtime/window.ts';
import type { AppState } from '../state/index.ts';
import { afterRealTime } from './after.ts';
import { type CompanionBridges, PluginBridgeAccess } from './bridgeAccess.ts';
import { pluginCatalog } from './catalog.ts';
import type { InstallOptions } from './installer.ts';
import { PluginIntegrationHost } from './sidecars/host.ts';
import { PluginStore } from './store.ts';
import { PluginViewService } from './views/service.ts';

export interface PluginsOptions {
  state: Pick<AppState, 'attachPluginIntegrations' | 'attachPluginViews' | 'board' | 'pluginHost' | 'workspaces'>;
  identity: { userData: string; version: string; locale: string };
  broadcast: Broadcast;
  getWindow: () => Window | null;
  bridges: CompanionBridges;
}

/** The store, the sidecars and the views, joined. The programs of the installed plug-ins start with it. */
export const startPlugins = async ({ state, identity, broadcast, getWindow, bridges }: PluginsOptions) => {
  const { pluginHost } = state;
  const dataRoot = path.join(identity.userData, 'plugin-data');
  const store = new PluginStore(path.join(identity.userData, 'plugins'), dataRoot, pluginHost.records);
  await store.refreshManifests();

  const bridge = new PluginBridgeAccess(bridges);
  const sidecars: PluginIntegrationHost = new PluginIntegrationHost({
    plugins: store,
    onPluginEvent: (listener) => pluginHost.onPluginEvent(listener),
    boardSnapshots: (missionId) => pluginHost.pluginBoardSnapshots(missionId),
    cardNote: (cardId, note, actor) => state.board.boardCardUpdate(cardId, { note }, actor),
    dataRoot,
    evuVersion: identity.version,
    locale: identity.locale,
    bridge,
    after: afterRealTime,
    push: (status) => broadcast('plugins:integrationStatus', status),
    onEndpointChange: (pluginId) => views.onEndpointChange(pluginId),
  });
  const views = new PluginViewService({
    plugins: store,
    endpointOf: (pluginId, integrationId) => sidecars.endpointOf(pluginId, integrationId),
    push: (view) => broadcast('plugins:viewState', view),
    getWindow,
    openExternal,
    openInBrowserPane: (workspaceId, url) => state.workspaces.openUrlInBrowserPane(workspaceId, url),
  });
  state.attachPluginIntegrations(sidecars);
  state.attachPluginViews(views);
  void sidecars.start();

  return {
    store,
    sidecars,
    views,
    catalog: pluginCatalog,
    /** Also one that arrives disabled is reconciled: its older version may be running. */
    install: async (origin: PluginOrigin, options?: InstallOptions) => {
      const plugin = await (await import('./installer.ts')).importFrom(store, origin, options);
      void pluginHost.reconcilePluginRuntime(plugin.pluginId);
      return plugin;
    },
    stop: () => Promise.all([sidecars.stopAll(), bridge.dispose()]),
  };
};
export type Plugins = Awaited<ReturnType<typeof startPlugins>>;
