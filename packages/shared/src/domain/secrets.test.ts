import { expect, test } from 'vitest';
import { InstalledPlugin } from './plugin.ts';
import { mapPluginSecrets, mapWorkspaceSecrets } from './secrets.ts';
import { Workspace } from './workspace.ts';

const seal = (secret: string) => secret && `sealed(${secret})`;

test('every token of a workspace is reached, and nothing else changes', () => {
  const workspaceWith = (figma: string, supabase: string, vercel: string) =>
    Workspace.parse({
      id: 'w',
      path: '/project',
      name: 'project',
      createdAt: 1,
      lastOpenedAt: 2,
      figmaSources: [
        { id: 'f1', name: 'Design', mode: 'token', personalAccessToken: figma, fileUrls: ['https://x'], notes: 'n' },
        { id: 'f2', name: 'None', mode: 'desktop', personalAccessToken: '', fileUrls: [], notes: '' },
      ],
      supabaseConnections: [
        {
          id: 's',
          name: 'Data',
          authMode: 'pat',
          personalAccessToken: supabase,
          organizationId: 'o',
          projectRef: null,
          notes: '',
        },
      ],
      vercelConnections: [
        {
          id: 'v',
          name: 'Web',
          authMode: 'token',
          accessToken: vercel,
          teamId: 't',
          projectId: null,
          projectName: null,
          notes: '',
        },
      ],
    });
  const workspace = workspaceWith('a', 'b', 'c');
  expect(mapWorkspaceSecrets(workspace, seal)).toEqual(workspaceWith('sealed(a)', 'sealed(b)', 'sealed(c)'));
  expect(workspace).toEqual(workspaceWith('a', 'b', 'c'));
});

test('secret settings of a plug-in are reached, also those that its manifest no longer declares', () => {
  const pluginWith = (settings: Record<string, string>) =>
    InstalledPlugin.parse({
      pluginId: 'p',
      manifest: {
        id: 'p',
        name: 'P',
        version: '1.0.0',
        contributes: {
          settings: [
            { key: 'token', label: 'Token', type: 'secret' },
            { key: 'token', label: 'Declared twice', type: 'string' },
            { key: 'unset', label: 'Unset', type: 'secret' },
            { key: 'channel', label: 'Channel', type: 'string' },
          ],
        },
      },
      installPath: '/p',
      origin: { kind: 'folder', value: '/src' },
      enabled: true,
      installedAt: '2026-01-01T00:00:00.000Z',
      warnings: [],
      settings,
    });
  expect(mapPluginSecrets(pluginWith({ token: 'a', unset: '', channel: 'b', oldToken: 'c' }), seal)).toEqual(
    pluginWith({ token: 'sealed(a)', unset: '', channel: 'b', oldToken: 'sealed(c)' }),
  );
  const { settings: _, ...contributes } = pluginWith({}).manifest.contributes;
  const bare = { ...pluginWith({ token: 'a' }), manifest: { ...pluginWith({}).manifest, contributes } };
  expect(mapPluginSecrets(bare, seal).settings).toEqual({ token: 'sealed(a)' });
});
