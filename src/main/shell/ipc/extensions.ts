/** Answers for the voice assistant, skills and plug-ins. */
import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Window } from '../../../runtime/window.ts';
import { DomainError } from '../../common/domainError.ts';
import type { IpcContext } from './registry.ts';
import {
  refusing,
  type HalvekInterpreterPort,
  type HalvekRealtimePort,
  type PluginIntegrationsPort,
  type PluginStorePort,
  type PluginViewsPort,
  type VoicePort,
} from './services.ts';

type Space = 'voice' | 'halvek' | 'plugins';
type Names = Extract<ChannelName, `${Space}:${string}`>;

export const extensionHandlers = ({ state, options }: IpcContext) => {
  const { pluginHost } = state;
  const voice = options.voice ?? refusing<VoicePort>('voice/unavailable', 'Voice is not available in this build.');
  const interpreter =
    options.halvekInterpreter ??
    refusing<HalvekInterpreterPort>('halvek/unavailable', 'The assistant is not available in this build.');
  const noRealtime = refusing<HalvekRealtimePort>('halvek/realtime-disabled', 'Halvek live is not initialised.');
  const plugins =
    options.plugins ?? refusing<PluginStorePort>('PLUGINS_UNAVAILABLE', 'Plug-ins are not available in this build.');
  const noIntegrations = refusing<PluginIntegrationsPort>(
    'PLUGIN_INTEGRATIONS_UNAVAILABLE',
    'plugin integrations are not initialised',
  );
  const views =
    options.pluginViews ?? refusing<PluginViewsPort>('PLUGIN_VIEWS_UNAVAILABLE', 'plugin views are not initialised');

  /** Brings the plug-in's programs and views in line with its new record, after the reply. */
  const reconciled = <T extends { pluginId: string }>(plugin: T): { plugin: T } => {
    void pluginHost.reconcilePluginRuntime(plugin.pluginId);
    return { plugin };
  };

  return {
    'voice:transcribe': ({ data, mimeType, purpose }) => voice.transcribe(data, mimeType, purpose),
    'voice:synthesize': ({ text }) => voice.synthesize(text),
    'halvek:interpret': (input) => interpreter.interpret(input),
    // The assistant's failures are results: the page has a text of its own for each code.
    'halvek:ask': (input) =>
      options.halvekAgent?.()?.ask(input) ?? {
        ok: false,
        code: 'halvek/unavailable',
        message: 'Halvek agent is not initialised.',
        paneId: null,
      },
    'halvek:commandResult': (input) => {
      options.halvekAgent?.()?.commandResult(input);
      return { ok: true };
    },
    'halvek:agentStop': async () => {
      await options.halvekAgent?.()?.stop();
      return { ok: true };
    },
    'halvek:realtimeStart': (input) => (options.halvekRealtime?.() ?? noRealtime).start(input),
    'halvek:realtimeAudio': ({ data }) => {
      options.halvekRealtime?.()?.audio(data);
      return { ok: true };
    },
    'halvek:realtimeStop': async () => {
      await options.halvekRealtime?.()?.stop();
      return { ok: true };
    },

    'plugins:list': async () => ({ plugins: (await options.plugins?.list()) ?? [] }),
    'plugins:catalog': async () => ({ entries: (await options.plugins?.catalog()) ?? [] }),
    'plugins:import': async ({ origin }) => reconciled(await plugins.importFrom(origin)),
    'plugins:installFromCatalog': async ({ entryId }) => {
      const entry = (await plugins.catalog()).find((candidate) => candidate.entryId === entryId);
      if (!entry) throw new DomainError('PLUGIN_CATALOG_ENTRY_NOT_FOUND', `entrada de catálogo ${entryId} não existe`);
      return reconciled(await plugins.importFrom(entry.origin));
    },
    'plugins:setEnabled': async ({ pluginId, enabled }) => reconciled(await plugins.setEnabled(pluginId, enabled)),
    'plugins:remove': async ({ pluginId }) => {
      await plugins.remove(pluginId);
      void pluginHost.reconcilePluginRuntime(pluginId);
      return { pluginId };
    },
    'plugins:setSettings': ({ pluginId, settings }) => reconciled(pluginHost.setPluginSettings(pluginId, settings)),
    'plugins:integrationStatus': async () => ({
      statuses: (await options.pluginIntegrations?.()?.statuses()) ?? [],
    }),
    'plugins:integrationRestart': async ({ pluginId, integrationId }) => ({
      status: await (options.pluginIntegrations?.() ?? noIntegrations).restart(pluginId, integrationId),
    }),
    'plugins:views': async () => ({ views: (await options.pluginViews?.list()) ?? [] }),
    'plugins:view:open': ({ pluginId, viewId }) => views.open(pluginId, viewId),
    'plugins:view:bounds': async ({ pluginId, viewId, visible, ...bounds }) => ({
      ok: (await options.pluginViews?.setBounds(pluginId, viewId, bounds, visible)) ?? false,
    }),
    'plugins:view:reload': async ({ pluginId, viewId }) => ({ ok: await views.reload(pluginId, viewId) }),
    'plugins:view:openInPane': ({ pluginId, viewId, workspaceId }) => views.openInPane(pluginId, viewId, workspaceId),
  } satisfies Handlers<Names, Window>;
};
