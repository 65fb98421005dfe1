/** Answers for the connections of a workspace. */
import type { SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { DomainError } from '../../common/domainError.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type ConnectionsPort } from './services.ts';

const providerNames = { supabase: 'Supabase', vercel: 'Vercel' };

/** A connection of this workspace: the id of another one's never reaches a service. */
const find = <T extends { id: string }>(list: readonly T[] | undefined, id: string, kind: string, owner: string): T => {
  const found = list?.find((entry) => entry.id === id);
  if (!found) throw new Error(`${kind} ${id} not found in workspace ${owner}`);
  return found;
};

export const connectionHandlers = ({ state, options }: IpcContext) => {
  const { workspaces } = state;
  const connections =
    options.connections ?? refusing<ConnectionsPort>('HANDLER_ERROR', 'Connections cannot be tried in this build.');
  const supabase = (workspaceId: string, id: string): SupabaseConnection =>
    find(workspaces.requireWorkspace(workspaceId).supabaseConnections, id, 'supabase connection', workspaceId);
  const vercel = (workspaceId: string, id: string): VercelConnection =>
    find(workspaces.requireWorkspace(workspaceId).vercelConnections, id, 'vercel connection', workspaceId);

  return {
    'figma:test': ({ workspaceId, sourceId }) => {
      const { figmaSources } = workspaces.requireWorkspace(workspaceId);
      return connections.testFigma(find(figmaSources, sourceId, 'figma source', workspaceId));
    },
    'supabase:test': ({ workspaceId, connectionId }) => connections.testSupabase(supabase(workspaceId, connectionId)),
    'supabase:listProjects': ({ workspaceId, connectionId }) =>
      connections.listSupabaseProjects(supabase(workspaceId, connectionId)),
    'supabase:listEnvironments': ({ workspaceId, connectionId }) =>
      workspaces.supabaseProjectEnvsOf(workspaceId, supabase(workspaceId, connectionId).id),
    'vercel:test': ({ workspaceId, connectionId }) => connections.testVercel(vercel(workspaceId, connectionId)),
    'vercel:listProjects': ({ workspaceId, connectionId }) =>
      connections.listVercelProjects(vercel(workspaceId, connectionId)),
    'vercel:listEnvironments': ({ workspaceId, connectionId, projectId }) =>
      connections.listVercelEnvironments(vercel(workspaceId, connectionId), projectId),
    'integration:oauthRequest': ({ workspaceId, provider, connectionId }) => {
      const workspace = workspaces.requireWorkspace(workspaceId);
      const owned = provider === 'supabase' ? workspace.supabaseConnections : workspace.vercelConnections;
      if (!owned?.some(({ id }) => id === connectionId)) {
        const message = `${provider} connection "${connectionId}" not found in workspace "${workspaceId}".`;
        throw new DomainError('NOT_FOUND', message);
      }
      const relay = options.integrationAuthRelays?.[provider];
      if (!relay) {
        const message = `${providerNames[provider]} authorization relay is not enabled on this Evu.`;
        throw new DomainError('INTEGRATION_AUTH_UNAVAILABLE', message);
      }
      return relay.start(connectionId);
    },
  } satisfies Partial<Handlers>;
};
