/** Where workspaces and plug-ins hold secrets. Whoever stores or shares these records changes the secrets here. */
import type { InstalledPlugin } from './plugin.ts';
import type { Workspace } from './workspace.ts';

/** Gets empty texts too: they stand for "none". `place` names the field among all records. */
type Change = (secret: string, place: string) => string;

/** A copy in which every access token went through `change`. */
export const mapWorkspaceSecrets = (workspace: Workspace, change: Change): Workspace => ({
  ...workspace,
  figmaSources: workspace.figmaSources.map((source) => ({
    ...source,
    personalAccessToken: change(source.personalAccessToken, `figma/${source.id}`),
  })),
  supabaseConnections: workspace.supabaseConnections.map((connection) => ({
    ...connection,
    personalAccessToken: change(connection.personalAccessToken, `supabase/${connection.id}`),
  })),
  vercelConnections: workspace.vercelConnections.map((connection) => ({
    ...connection,
    accessToken: change(connection.accessToken, `vercel/${connection.id}`),
  })),
});

/**
 * A copy in which every secret setting went through `change`. A value that the manifest no longer declares may be a
 * secret of an earlier version, so it counts as one.
 */
export const mapPluginSecrets = (plugin: InstalledPlugin, change: Change): InstalledPlugin => {
  const declared = plugin.manifest.contributes.settings ?? [];
  const open = new Set(declared.filter(({ type }) => type !== 'secret').map(({ key }) => key));
  for (const { key, type } of declared) if (type === 'secret') open.delete(key); // a manifest may name a key twice
  return {
    ...plugin,
    settings: Object.fromEntries(
      Object.entries(plugin.settings).map(([key, value]) => [
        key,
        open.has(key) ? value : change(value, `plugin/${plugin.pluginId}/${key}`),
      ]),
    ),
  };
};
