import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Lazy } from '../common/lazy.ts';
import { PluginError } from '../state/core/errors.ts';
import type { PluginHost } from '../state/pluginHost/index.ts';
import type { Plugins } from './plugins.ts';

export const pluginHandlers = (pluginHost: PluginHost, plugins: Lazy<Plugins>) => {
  /** Every window asks for the views: without a plug-in, nothing is loaded for that. */
  const ifAny = async () => (pluginHost.records.list().length > 0 ? plugins() : null);

  /** The plug-in's programs and views follow the change after the reply. */
  const change = async <T>(pluginId: string, work: (loaded: Plugins) => T | Promise<T>): Promise<T> => {
    const result = await work(await plugins());
    void pluginHost.reconcilePluginRuntime(pluginId);
    return result;
  };

  return {
    'plugins:list': () => ({ plugins: [...pluginHost.records.list()] }),
    'plugins:catalog': async () => ({ entries: (await plugins()).catalog() }),
    'plugins:import': async ({ origin, confirmed }) => ({
      plugin: await (await plugins()).install(origin, { confirmed }),
    }),
    'plugins:installFromCatalog': async ({ entryId }) => {
      const { catalog, install } = await plugins();
      const entry = catalog().find((candidate) => candidate.entryId === entryId);
      if (!entry) throw new PluginError('PLUGIN_CATALOG_ENTRY_NOT_FOUND', `entrada de catálogo ${entryId} não existe`);
      return { plugin: await install(entry.origin) };
    },
    'plugins:setEnabled': ({ pluginId, enabled }) =>
      change(pluginId, ({ store }) => ({ plugin: store.setEnabled(pluginId, enabled) })),
    'plugins:remove': async ({ pluginId }) => {
      await change(pluginId, ({ store }) => store.remove(pluginId));
      return { pluginId };
    },
    'plugins:setSettings': ({ pluginId, settings }) =>
      change(pluginId, () => ({ plugin: pluginHost.setPluginSettings(pluginId, settings) })),
    'plugins:integrationStatus': async () => ({ statuses: (await ifAny())?.sidecars.statuses() ?? [] }),
    'plugins:integrationRestart': async ({ pluginId, integrationId }) => ({
      status: await (await plugins()).sidecars.restart(pluginId, integrationId),
    }),
    'plugins:views': async () => ({ views: (await ifAny())?.views.list() ?? [] }),
    'plugins:view:open': async ({ pluginId, viewId }) => (await plugins()).views.open(pluginId, viewId),
    'plugins:view:bounds': async ({ pluginId, viewId, visible, ...rect }) => ({
      ok: (await plugins()).views.setBounds(pluginId, viewId, rect, visible),
    }),
    'plugins:view:reload': async ({ pluginId, viewId }) => ({ ok: (await plugins()).views.reload(pluginId, viewId) }),
    'plugins:view:openInPane': async ({ pluginId, viewId, workspaceId }) =>
      (await plugins()).views.openInPane(pluginId, viewId, workspaceId),
  } satisfies Handlers<Extract<ChannelName, `plugins:${string}`>>;
};
