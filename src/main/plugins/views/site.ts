import { type Site, siteOrigin } from '../../../runtime/ownSites.ts';
import type { PluginIntegrationHost } from '../sidecars/host.ts';
import type { PluginStore } from '../store.ts';
import { sendErrorPage } from './errorPage.ts';
import { proxyToSidecar } from './proxy.ts';
import { serveStatic } from './staticFiles.ts';

const PLUGIN_VIEW_CSP = [
  "default-src 'self'",
  "script-src 'self'",
  "connect-src 'self'",
  "img-src 'self' data: blob:",
  "font-src 'self' data:",
  "style-src 'self' 'unsafe-inline'",
  "media-src 'self' blob:",
  "object-src 'none'",
  "base-uri 'none'",
  "frame-src 'none'",
  "frame-ancestors 'none'",
  "form-action 'self'",
].join('; ');

export interface SiteSources {
  plugins: Pick<PluginStore, 'get'>;
  endpointOf: PluginIntegrationHost['endpointOf'];
}

/** The one origin of all views of a plug-in. Each request finds the plug-in and its sidecar as they are now. */
export const pluginSite = (pluginId: string, { plugins, endpointOf }: SiteSources): Site => ({
  name: pluginId,
  profile: `evu-plugin-${pluginId}`,
  answer(request, response) {
    response.setHeader('content-security-policy', PLUGIN_VIEW_CSP).setHeader('x-content-type-options', 'nosniff');
    const plugin = plugins.get(pluginId);
    if (!plugin?.enabled) return sendErrorPage(response, 503, 'Plugin disabled', 'Enable the plugin to use this view.');
    const { views = [] } = plugin.manifest.contributes;
    if (views.length === 0) return sendErrorPage(response, 404, 'Not found', 'This plugin declares no view.');
    const integration = views.find((view) => view.integration)?.integration;
    if (!integration) return void serveStatic(request, response, plugin.installPath);
    const { state, port, viewToken } = endpointOf(pluginId, integration) ?? {};
    if (state !== 'running' || !port || !viewToken) {
      return sendErrorPage(response, 503, 'Plugin not running', 'The plugin service is not running yet.');
    }
    proxyToSidecar(request, response, { port, viewToken, origin: siteOrigin(pluginId) });
  },
});
