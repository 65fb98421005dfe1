import type {
  InstalledPlugin,
  PluginManifestView,
  PluginViewState,
  PluginViewUnavailableReason,
} from '@halvek/shared/domain/plugin';
import type { IntegrationEndpoint } from '../sidecars/sidecar.ts';

/** Only a name for the page: the view itself loads the address that the runtime gives the plug-in. */
const PLUGIN_VIEW_SCHEME = 'evu-plugin';

/** Where the view opens, on the plug-in's site. */
export const viewPath = ({ entry, path = '/' }: PluginManifestView): string =>
  entry === undefined ? path : `/${entry.toWellFormed().split(/[/\\]/).map(encodeURIComponent).join('/')}`;

const whyNotServing = (endpoint: IntegrationEndpoint | null): PluginViewUnavailableReason | null => {
  if (endpoint?.state === 'missing_settings' || endpoint?.state === 'disabled') return endpoint.state;
  if (endpoint?.state !== 'running' || !endpoint.viewToken) return 'not_running';
  return endpoint.port ? null : 'no_port';
};

export const stateOf = (
  { pluginId, manifest, enabled }: InstalledPlugin,
  view: PluginManifestView,
  endpoint: IntegrationEndpoint | null,
): PluginViewState => {
  const whenEnabled = view.integration ? whyNotServing(endpoint) : null;
  const reason = enabled ? whenEnabled : 'disabled';
  return {
    pluginId,
    viewId: view.id,
    pluginName: manifest.name,
    title: view.title,
    icon: view.icon ?? null,
    kind: view.integration ? 'integration' : 'entry',
    integrationId: view.integration ?? null,
    available: reason === null,
    reason,
    url: `${PLUGIN_VIEW_SCHEME}://${pluginId}${viewPath(view)}`,
    generation: endpoint?.generation ?? 0,
    canOpenInPane: reason === null && view.integration !== undefined,
  };
};
