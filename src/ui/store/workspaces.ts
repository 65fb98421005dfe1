/** Requests that change workspaces; the store takes what the main process answers. A refused one changes nothing. */
import type { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import type { Workspace } from '@halvek/shared/domain/workspace';
import { useApp } from './app.ts';
import { mayClosePanes } from './unsavedPages.ts';

export const pickAndOpenWorkspace = async (): Promise<void> => {
  const path = await evu.workspace.pick();
  if (path !== null) await openInspected(path);
};

/** Opens a project. For a folder that only holds some, the person is asked which one is meant. */
export const openInspected = async (path: string): Promise<void> => {
  const inspection = await evu.workspace.inspect(path);
  if (inspection.isProject || inspection.subprojects.length === 0) return openWorkspace(path);
  useApp.getState().setSubprojectChoice(inspection);
};

/** Opens the folder as it is. */
export const openWorkspace = async (path: string): Promise<void> => {
  useApp.getState().hydrate(await evu.workspace.open(path));
  useApp.getState().setScreen('cockpit');
};

/** Brings its panes and missions into view. */
export const activateWorkspace = async (workspaceId: string): Promise<void> => {
  const { activeWorkspaceId } = await evu.workspace.activate(workspaceId);
  useApp.getState().patch({ activeWorkspaceId });
};

/** False when it has stayed open. */
export const closeWorkspace = async (workspaceId: string): Promise<boolean> => {
  if (!(await mayClosePanes((pane) => pane.workspaceId === workspaceId))) return false;
  const { workspaces, activeWorkspaceId, panes } = await evu.workspace.close(workspaceId);
  useApp.getState().patch({ workspaces, activeWorkspaceId, panes });
  return !workspaces.some(({ id, closed }) => id === workspaceId && !closed);
};

export const patchWorkspace = (workspace: Workspace): Workspace => {
  const { workspaces, patch } = useApp.getState();
  patch({ workspaces: workspaces.map((old) => (old.id === workspace.id ? workspace : old)) });
  return workspace;
};

export const dismissSkillReviewOffer = async (workspaceId: string): Promise<void> => {
  patchWorkspace(await evu.workspace.skillReviewOffered(workspaceId));
};

export const setWorkspaceFigmaSources = async (workspaceId: string, sources: FigmaSource[]): Promise<void> => {
  patchWorkspace(await evu.workspace.setFigmaSources(workspaceId, sources));
};

export const connectSupabase = async (workspaceId: string, connection: SupabaseConnection): Promise<Workspace> =>
  patchWorkspace(await evu.supabase.connect(workspaceId, connection));
export const disconnectSupabase = async (workspaceId: string, connectionId: string): Promise<void> => {
  patchWorkspace(await evu.supabase.disconnect(workspaceId, connectionId));
};

export const connectVercel = async (workspaceId: string, connection: VercelConnection): Promise<Workspace> =>
  patchWorkspace(await evu.vercel.connect(workspaceId, connection));
export const disconnectVercel = async (workspaceId: string, connectionId: string): Promise<void> => {
  patchWorkspace(await evu.vercel.disconnect(workspaceId, connectionId));
};
