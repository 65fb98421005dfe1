/** Connections that can be made and tried, for the fake bridge. */
import type { IntegrationTestResult } from '@halvek/shared/domain/integrations';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { Replies } from './fakeBridge.ts';

const withEntry = <T extends { id: string }>(list: readonly T[], entry: T): T[] =>
  list.some(({ id }) => id === entry.id) ? list.map((old) => (old.id === entry.id ? entry : old)) : [...list, entry];

const tested = (token: string): IntegrationTestResult =>
  token
    ? { ok: true, code: 'ok', message: 'Connected', user: 'ana' }
    : { ok: false, code: 'no_token', message: 'No token', user: null };

export const integrationReplies = (state: AppSnapshot, patch: (partial: Partial<AppSnapshot>) => void): Replies => {
  const find = (workspaceId: string) => state.workspaces.find(({ id }) => id === workspaceId)!;
  const change = (workspaceId: string, fields: Partial<Workspace>) => {
    patch({ workspaces: state.workspaces.map((old) => (old.id === workspaceId ? { ...old, ...fields } : old)) });
    return find(workspaceId);
  };
  return {
    'workspace:setFigmaSources': ({ workspaceId, sources }) => change(workspaceId, { figmaSources: sources }),
    'figma:test': { ok: false, code: 'rejected', message: 'Rejected', user: null },
    'supabase:connect': ({ workspaceId, connection }) =>
      change(workspaceId, { supabaseConnections: withEntry(find(workspaceId).supabaseConnections, connection) }),
    'supabase:disconnect': ({ workspaceId, connectionId }) =>
      change(workspaceId, {
        supabaseConnections: find(workspaceId).supabaseConnections.filter(({ id }) => id !== connectionId),
      }),
    'supabase:test': ({ workspaceId, connectionId }) =>
      tested(find(workspaceId).supabaseConnections.find(({ id }) => id === connectionId)!.personalAccessToken),
    'supabase:listProjects': [{ ref: 'kqzvjx', name: 'tidepool', organizationId: 'tidepool-org' }],
    'vercel:connect': ({ workspaceId, connection }) =>
      change(workspaceId, { vercelConnections: withEntry(find(workspaceId).vercelConnections, connection) }),
    'vercel:disconnect': ({ workspaceId, connectionId }) =>
      change(workspaceId, {
        vercelConnections: find(workspaceId).vercelConnections.filter(({ id }) => id !== connectionId),
      }),
    'vercel:test': ({ workspaceId, connectionId }) =>
      tested(find(workspaceId).vercelConnections.find(({ id }) => id === connectionId)!.accessToken),
    'vercel:listProjects': [{ id: 'prj_1', name: 'tidepool-web', teamId: null }],
    'vercel:listEnvironments': [{ target: 'production', url: 'https://tidepool.example' }],
  };
};
