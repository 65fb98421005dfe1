import { lazy } from '../../common/lazy.ts';
import { pluginHandlers } from '../../plugins/handlers.ts';
import type { PluginsOptions } from '../../plugins/plugins.ts';

/** Plug-ins, whose code is loaded when there is one, and the endpoint by which the marketplace installs them. */
export const wirePlugins = (options: PluginsOptions) => {
  const { state, identity } = options;
  const plugins = lazy(async () => (await import('../../plugins/plugins.ts')).startPlugins(options));
  const endpoint = lazy(async () =>
    (await import('../../plugins/installEndpoint.ts')).startInstallEndpoint(
      identity.userData,
      async (origin, expectVersion) => (await plugins()).install(origin, { enabled: false, expectVersion }),
    ),
  );
  let isStopped = false;
  return {
    handlers: pluginHandlers(state.pluginHost, plugins),
    start: () => {
      if (isStopped) return;
      endpoint().catch((error: Error) => console.warn(`[plugin-bridge] failed to start: ${error.message}`));
      if (state.pluginHost.records.list().length === 0) return;
      plugins().catch((error) => console.error('[plugins] failed to start:', error));
    },
    stop: () => {
      isStopped = true;
      return Promise.all([endpoint, plugins].map(async (part) => (await part.ifAsked())?.stop()));
    },
  };
};
