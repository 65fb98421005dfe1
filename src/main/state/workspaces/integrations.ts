/** The design sources and the Supabase and Vercel connections of a project. Their tokens are secrets: never log them. */
import { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { StateContext } from '../core/context.ts';
import type { WorkspaceIntegrations } from './index.ts';

type Uses = 'missions' | 'workspaces';

const withEntry = <T extends { id: string }>(list: readonly T[], entry: T): T[] =>
  list.some(({ id }) => id === entry.id)
    ? list.map((known) => (known.id === entry.id ? entry : known))
    : [...list, entry];

const withoutEntry = <T extends { id: string }>(list: readonly T[], id: string): T[] =>
  list.filter((known) => known.id !== id);

export const createWorkspaceIntegrations = ({ state }: StateContext<Uses>): WorkspaceIntegrations => {
  const change = (workspaceId: string, fieldsOf: (workspace: Workspace) => Partial<Workspace>) => {
    const workspace = state.workspaces.requireWorkspace(workspaceId);
    Object.assign(workspace, fieldsOf(workspace));
    state.workspaces.pushWorkspaces();
    return workspace;
  };

  const missionWorkspace = (missionId: string) => {
    const mission = state.missions.findMission(missionId);
    return { mission, workspace: state.workspaces.findWorkspace(mission?.workspaceId) };
  };

  return {
    setWorkspaceFigmaSources: (workspaceId, sources) =>
      change(workspaceId, () => ({ figmaSources: FigmaSource.array().parse(sources) })),

    missionFigmaSources(missionId) {
      const { mission, workspace } = missionWorkspace(missionId);
      return (mission?.figmaSourceIds ?? []).flatMap(
        (sourceId) => workspace?.figmaSources.find(({ id }) => id === sourceId) ?? [],
      );
    },

    missionIntegrationConnections(missionId) {
      const { workspace } = missionWorkspace(missionId);
      return { supabase: workspace?.supabaseConnections ?? [], vercel: workspace?.vercelConnections ?? [] };
    },

    connectSupabase: (workspaceId, connection) =>
      change(workspaceId, ({ supabaseConnections }) => ({
        supabaseConnections: withEntry(supabaseConnections, SupabaseConnection.parse(connection)),
      })),
    disconnectSupabase: (workspaceId, connectionId) =>
      change(workspaceId, ({ supabaseConnections }) => ({
        supabaseConnections: withoutEntry(supabaseConnections, connectionId),
      })),
    connectVercel: (workspaceId, connection) =>
      change(workspaceId, ({ vercelConnections }) => ({
        vercelConnections: withEntry(vercelConnections, VercelConnection.parse(connection)),
      })),
    disconnectVercel: (workspaceId, connectionId) =>
      change(workspaceId, ({ vercelConnections }) => ({
        vercelConnections: withoutEntry(vercelConnections, connectionId),
      })),

    supabaseProjectEnvsOf(workspaceId) {
      state.workspaces.requireWorkspace(workspaceId);
      return [];
    },
  };
};
