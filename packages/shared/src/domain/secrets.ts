/** Where workspaces and plug-ins hold secrets. Whoever stores or shares these records changes the secrets here. */
import type { InstalledPlugin } from './plugin.ts';
import type { Workspace } from './workspace.ts';

type Change = (secret: string) => string;

/** A copy in which every access token went through `change`. An empty one stays: it stands for "none". */
export const mapWorkspaceSecrets = (workspace: Workspace, change: Change): Workspace => {
  const changed = (secret: string) => secret && change(secret);
  return {
    ...workspace,
    figmaSources: workspace.figmaSources.map((source) => ({
      ...source,
      personalAccessToken: changed(source.personalAccessToken),
    })),
    supabaseConnections: workspace.supabaseConnections.map((connection) => ({
      ...connection,
      personalAccessToken: changed(connection.personalAccessToken),
    })),
    vercelConnections: workspace.vercelConnections.map((connection) => ({
      ...connection,
      accessToken: changed(connection.accessToken),
    })),
  };
};

/**
 * A copy in which every secret setting went through `change`. A value that the manifest no longer declares may be a
 * secret of an earlier version, so it counts as one.
 */
export const mapPluginSecrets = (plugin: InstalledPlugin, change: Change): InstalledPlugin => {
  const declared = plugin.manifest.contributes.settings ?? [];
  const open = new Set(declared.filter(({ type }) => type !== 'secret').map(({ key }) => key));
  return {
    ...plugin,
    settings: Object.fromEntries(
      Object.entries(plugin.settings).map(([key, value]) => [key, open.has(key) || !value ? value : change(value)]),
    ),
  };
};
