import type { Handlers } from '@halvek/shared/ipc/channels/index';
import type { IntegrationAuthRequest, IntegrationProvider } from '@halvek/shared/ipc/integrationAuth';
import { DomainError } from '../common/domainError.ts';
import type { Workspaces } from '../state/workspaces/index.ts';

const LABELS = { supabase: 'Supabase', vercel: 'Vercel' };

export type AuthRelays = Record<IntegrationProvider, { start(connectionId: string): Promise<IntegrationAuthRequest> }>;

const checks = () => import('./checks.ts');

/** A connection of this workspace: the id of another one's never reaches a service. */
const find = <T extends { id: string }>(list: readonly T[], id: string, kind: string, owner: string): T => {
  const found = list.find((entry) => entry.id === id);
  if (!found) throw new Error(`${kind} ${id} not found in workspace ${owner}`);
  return found;
};

export const integrationHandlers = (workspaces: Workspaces, relays: () => AuthRelays | null) => {
  type Asked = { workspaceId: string; connectionId: string };
  const supabase = ({ workspaceId, connectionId }: Asked) =>
    find(
      workspaces.requireWorkspace(workspaceId).supabaseConnections,
      connectionId,
      'supabase connection',
      workspaceId,
    );
  const vercel = ({ workspaceId, connectionId }: Asked) =>
    find(workspaces.requireWorkspace(workspaceId).vercelConnections, connectionId, 'vercel connection', workspaceId);

  return {
    'figma:test': async ({ workspaceId, sourceId }) => {
      const { figmaSources } = workspaces.requireWorkspace(workspaceId);
      return (await checks()).testFigmaConnection(find(figmaSources, sourceId, 'figma source', workspaceId));
    },
    'supabase:test': async (asked) => (await checks()).testSupabaseConnection(supabase(asked)),
    'supabase:listProjects': async (asked) => (await checks()).listSupabaseProjects(supabase(asked)),
    'supabase:listEnvironments': (asked) => workspaces.supabaseProjectEnvsOf(asked.workspaceId, supabase(asked).id),
    'vercel:test': async (asked) => (await checks()).testVercelConnection(vercel(asked)),
    'vercel:listProjects': async (asked) => (await checks()).listVercelProjects(vercel(asked)),
    'vercel:listEnvironments': async (asked) => (await checks()).listVercelEnvironments(vercel(asked), asked.projectId),
    'integration:oauthRequest': ({ workspaceId, provider, connectionId }) => {
      if (!workspaces.requireWorkspace(workspaceId)[`${provider}Connections`].some(({ id }) => id === connectionId)) {
        const message = `${provider} connection "${connectionId}" not found in workspace "${workspaceId}".`;
        throw new DomainError('NOT_FOUND', message);
      }
      const relay = relays()?.[provider];
      if (!relay) {
        const message = `${LABELS[provider]} authorization relay is not enabled on this Evu. Start the app with EVU_BRIDGE=1, or use an access token.`;
        throw new DomainError('INTEGRATION_AUTH_UNAVAILABLE', message);
      }
      return relay.start(connectionId);
    },
  } satisfies Partial<Handlers>;
};
