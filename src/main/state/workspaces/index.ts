import type { BrowserAnnotateSendResult, BrowserAnnotateTarget } from '@halvek/shared/domain/browserAnnotation';
import type {
  FigmaSource,
  SupabaseConnection,
  SupabaseProjectEnv,
  VercelConnection,
} from '@halvek/shared/domain/integrations';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { WorkspaceActivateResult, WorkspaceCloseResult, WorkspaceInspection } from '@halvek/shared/ipc/records';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { z } from 'zod';
import type { WholeContext } from '../core/context.ts';
import { createAnnotationSender } from './annotations.ts';
import { createWorkspaceApp } from './appUrl.ts';
import { inspectWorkspace } from './inspect.ts';
import { createWorkspaceIntegrations } from './integrations.ts';
import { createWorkspaceList } from './list.ts';
import { createSkillCopier } from './skillCopy.ts';

/** Project folders, their app address and their connections to other services. */
export interface Workspaces extends WorkspaceList, WorkspaceApp, WorkspaceIntegrations {
  /** What a folder is, before it is opened. */
  inspectWorkspace(path: string): Promise<WorkspaceInspection>;
  /** Delivers the comments that the person pinned to a page, and takes them off it. */
  sendBrowserAnnotations(
    paneId: string,
    options: { note?: string; target: BrowserAnnotateTarget },
  ): Promise<BrowserAnnotateSendResult>;
  /** Copies a skill into the pane's folder and gives back where. null: no such pane. */
  attachSkillToPane(paneId: string, skillId: string): Promise<string | null>;
}

export interface WorkspaceList {
  findWorkspace(workspaceId: string | null | undefined): Workspace | undefined;
  /** Fails with "workspace <id> not found". */
  requireWorkspace(workspaceId: string): Workspace;
  /** A folder that was open before comes back with its missions. */
  openWorkspace(path: string): AppSnapshot;
  renameWorkspace(workspaceId: string, name: string): void;
  activateWorkspace(workspaceId: string): WorkspaceActivateResult;
  /** Refused while a mission works: then the lists come back unchanged, and a notice tells why. */
  closeWorkspace(workspaceId: string): Promise<WorkspaceCloseResult>;
  /** Shows the workspaces and has them saved. */
  pushWorkspaces(): void;
  /** Shows which workspace is active, and has that saved. */
  pushActiveWorkspace(): void;
  stampSkillReviewOffered(workspaceId: string): Workspace;
}

export interface WorkspaceApp {
  /** null or blank text clears it. */
  setWorkspaceAppUrl(workspaceId: string, appUrl: string | null): { appUrl: string | null };
  /** A mission of another workspace is left out. */
  openWorkspaceApp(workspaceId: string, missionId: string | null): Promise<{ paneId: string; url: string }>;
  openUrlInBrowserPane(workspaceId: string, url: string): Promise<{ paneId: string; url: string }>;
  firstWorkspacePreviewUrl(workspaceId: string): string | null;
}

export interface WorkspaceIntegrations {
  setWorkspaceFigmaSources(workspaceId: string, sources: readonly FigmaSource[]): Workspace;
  /** The Figma sources that the mission selected, in its order. */
  missionFigmaSources(missionId: string): FigmaSource[];
  /** All connections of the mission's workspace. */
  missionIntegrationConnections(missionId: string): { supabase: SupabaseConnection[]; vercel: VercelConnection[] };
  connectSupabase(workspaceId: string, connection: z.input<typeof SupabaseConnection>): Workspace;
  disconnectSupabase(workspaceId: string, connectionId: string): Workspace;
  connectVercel(workspaceId: string, connection: z.input<typeof VercelConnection>): Workspace;
  disconnectVercel(workspaceId: string, connectionId: string): Workspace;
  /** Nothing writes project environments yet. */
  supabaseProjectEnvsOf(workspaceId: string, connectionId: string): SupabaseProjectEnv[];
}

export const createWorkspaces = (ctx: WholeContext): Workspaces => ({
  ...createWorkspaceList(ctx),
  ...createWorkspaceApp(ctx),
  ...createWorkspaceIntegrations(ctx),
  inspectWorkspace,
  sendBrowserAnnotations: createAnnotationSender(ctx),
  attachSkillToPane: createSkillCopier(ctx),
});
