import { mapPluginSecrets, mapWorkspaceSecrets } from '@halvek/shared/domain/secrets';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { StateView } from '../state/index.ts';
import { mapSettingsSecrets } from '../state/repository/secrets.ts';

const nothing = () => '';

/** A companion learns only whether a connection has a token. */
const sanitizeWorkspace = (stored: Workspace) => {
  const clean = mapWorkspaceSecrets(stored, nothing);
  const marked = <T>(list: T[], tokenAt: (at: number) => string) =>
    list.map((entry, at) => ({ ...entry, hasToken: tokenAt(at) !== '' }));
  return {
    ...clean,
    figmaSources: marked(clean.figmaSources, (at) => stored.figmaSources[at]!.personalAccessToken),
    supabaseConnections: marked(clean.supabaseConnections, (at) => stored.supabaseConnections[at]!.personalAccessToken),
    vercelConnections: marked(clean.vercelConnections, (at) => stored.vercelConnections[at]!.accessToken),
  };
};

/**
 * The state, or a patch of it, without its secrets and the accounts of the agent CLIs. Only what holds some is copied: a
 * deep copy makes a reply four times as dear. So the result is to be written out at once.
 */
export const sanitizeSnapshot = (snapshot: Partial<StateView>): object => {
  const { settings, workspaces, plugins } = snapshot;
  return {
    ...snapshot,
    clis: undefined,
    ...(settings && { settings: mapSettingsSecrets(settings, nothing) }),
    ...(workspaces && { workspaces: workspaces.map(sanitizeWorkspace) }),
    ...(plugins && { plugins: plugins.map((plugin) => mapPluginSecrets(plugin, nothing)) }),
  };
};
