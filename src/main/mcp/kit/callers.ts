/** On whose behalf a tool works: an agent operates its own mission only. */
import type { Mission } from '@halvek/shared/domain/mission';
import { isPersonsOwn, type Pane } from '@halvek/shared/domain/pane';
import { resolveAgentModel, resolveModelPool, type Squad } from '@halvek/shared/domain/squad';
import type { Workspace } from '@halvek/shared/domain/workspace';
import { WorktreeService } from '../../project/worktrees.ts';
import type { AppState } from '../../state/index.ts';
import type { ToolCallContext } from '../tool.ts';
import { ToolRefusal } from './refusal.ts';

export const callerGuards = (state: Pick<AppState, 'get' | 'missions' | 'panes' | 'squads' | 'workspaces'>) => {
  const missionOf = (ctx: ToolCallContext): Mission | undefined => state.missions.findMission(ctx.missionId);

  const missionSquadFor = (ctx: ToolCallContext): { mission: Mission | null; squad: Squad | null } => {
    const mission = missionOf(ctx) ?? null;
    return { mission, squad: mission?.squadId ? state.squads.squadById(mission.squadId) : null };
  };

  /** Every mission of its workspace sees a pane of no mission; none, one that is signed in as the person. */
  const ownPane = (ctx: ToolCallContext, pane: Pick<Pane, 'missionId' | 'workspaceId' | 'webAccountId'>): boolean =>
    !pane.webAccountId &&
    (ctx.missionId === null ||
      pane.missionId === ctx.missionId ||
      (pane.missionId === null && missionOf(ctx)?.workspaceId === pane.workspaceId));

  /** Missions that asked for a branch in vain. Their repository knows them too, unless it can't be written to. */
  const refusedBranch = new Set<string>();

  const guards = {
    ownPane,
    branchRefused: (missionId: string) => void refusedBranch.add(missionId),
    missionSquadFor,

    /** The workspace of the caller's mission or pane; the active one for a caller that has neither. */
    workspaceFor: (ctx: ToolCallContext): Workspace => {
      if (ctx.missionId !== null) {
        const mission = missionOf(ctx);
        if (!mission) throw new ToolRefusal('NO_MISSION', `Caller's mission "${ctx.missionId}" no longer exists.`);
        const workspace = state.workspaces.findWorkspace(mission.workspaceId);
        if (workspace) return workspace;
        throw new ToolRefusal('NO_WORKSPACE', `The workspace for mission "${ctx.missionId}" no longer exists.`);
      }
      if (ctx.paneId !== null) {
        const pane = state.panes.findPane(ctx.paneId);
        if (!pane) throw new ToolRefusal('NO_PANE', `Caller's pane "${ctx.paneId}" no longer exists.`);
        const workspace = state.workspaces.findWorkspace(pane.workspaceId);
        if (workspace) return workspace;
        throw new ToolRefusal('NO_WORKSPACE', `The workspace of pane "${ctx.paneId}" no longer exists.`);
      }
      const active = state.workspaces.findWorkspace(state.get().activeWorkspaceId);
      if (!active) throw new ToolRefusal('NO_WORKSPACE', 'No active workspace.');
      return active;
    },

    /** The pane, when the caller may see it, or with `writes` operate it. `userAsked`: the words that allow it. */
    guardPane: (
      ctx: ToolCallContext,
      paneId: string,
      { writes = false, userAsked = '' }: { writes?: boolean; userAsked?: string | undefined } = {},
    ): Pane => {
      const pane = state.panes.findPane(paneId);
      if (!pane) throw new ToolRefusal('NO_PANE', `Pane "${paneId}" does not exist.`);
      if (writes && pane.engine === 'maestro') {
        throw new ToolRefusal(
          'MAESTRO_PANE',
          `Pane "${paneId}" is the maestro conversation with the user — tools cannot write to it. Use user_notify / ask_user to talk to the user.`,
        );
      }
      if (!ownPane(ctx, pane)) {
        throw new ToolRefusal(
          'FOREIGN_PANE',
          `Pane "${paneId}" belongs to another mission — a maestro only operates panes of its own mission. Use pane_list to see yours.`,
        );
      }
      if (!writes || ctx.missionId === null || !isPersonsOwn(pane)) return pane;
      if (state.missions.hasUserSaid(ctx.missionId, userAsked)) return pane;
      throw new ToolRefusal(
        'USERS_PANE',
        `Pane "${paneId}" is the user's own, so nothing was done: leave it alone, and work in panes that you open. Only when the user has asked you for this, or has just agreed to it when you asked about this pane, call again with their words, a whole sentence copied from their message, as userAsked.`,
      );
    },

    guardMission: (ctx: ToolCallContext, missionId: string): void => {
      if (ctx.missionId === null || ctx.missionId === missionId) return;
      throw new ToolRefusal(
        'FOREIGN_MISSION',
        `Mission "${missionId}" is not the caller's — a maestro only operates its own mission.`,
      );
    },

    /** The caller's mission; an executor's is that of its pane. */
    ownMissionId: ({ missionId, paneId }: ToolCallContext): string | null =>
      missionId ?? (paneId === null ? null : (state.panes.findPane(paneId)?.missionId ?? null)),

    /** The mission that the arguments name counts only for a caller without one. */
    missionIdFor: (ctx: ToolCallContext, named?: string | null): string | null => ctx.missionId ?? named ?? null,

    /** The models that panes may run; empty for all. */
    modelPoolFor: (ctx: ToolCallContext): string[] => {
      const { mission, squad } = missionSquadFor(ctx);
      return resolveModelPool(mission?.modelPool, squad?.modelPool);
    },

    squadAgentIdsFor: (ctx: ToolCallContext): string[] => [...(missionSquadFor(ctx).squad?.agentIds ?? [])],

    /** The model that the mission or its squad has chosen for the agent. */
    agentModelOverrideFor: (ctx: ToolCallContext, agentId: string): string | null => {
      const { mission, squad } = missionSquadFor(ctx);
      return resolveAgentModel(agentId, mission?.agentModels, squad?.agentModels);
    },

    /** Where a pane starts that is told no folder. That is the user's own checkout only in a project without branches. */
    async paneFolderFor(ctx: ToolCallContext, workspacePath: string): Promise<string | undefined> {
      const folder = await guards.defaultCwdFor(ctx, workspacePath);
      if (ctx.missionId === null) return folder;
      const worktrees = new WorktreeService(workspacePath);
      if (folder) {
        if (await worktrees.isWhole(folder)) return folder;
        throw new ToolRefusal(
          'NO_BRANCH',
          `No pane was opened: the folder of this mission's branch, ${folder}, is not there or lacks files. Call git_worktree_create again with the same branch: it makes the folder anew, with all that was committed.`,
        );
      }
      const isRefused = refusedBranch.has(ctx.missionId);
      if (!isRefused && !(await worktrees.needsBranch(ctx.missionId))) return undefined;
      throw new ToolRefusal(
        'NO_BRANCH',
        "No pane was opened: this mission's branch could not be made, and an agent would work on the user's own branch, among their unfinished files. Call git_worktree_create again once the user has mended what it named. Only when they allow work in their folder (ask_user), pass it as cwd.",
      );
    },

    /** Where the caller sees the project's files: an executor in its pane's folder, a maestro in that of its branch. */
    async ownFolder(ctx: ToolCallContext, workspacePath: string): Promise<string> {
      const pane = ctx.paneId === null ? undefined : state.panes.findPane(ctx.paneId);
      return pane?.cwd ?? (await guards.defaultCwdFor(ctx, workspacePath)) ?? workspacePath;
    },

    /** The folder of the mission's branch, where its panes start; undefined for the workspace itself. */
    defaultCwdFor: async (ctx: ToolCallContext, workspacePath: string): Promise<string | undefined> => {
      const { id, worktree } = missionOf(ctx) ?? {};
      if (!id || !worktree) return undefined;
      const worktrees = new WorktreeService(workspacePath);
      if (!(await worktrees.isRepo())) return undefined;
      return worktrees.projectFolderOf(await worktrees.presentName(worktree, id));
    },
  };
  return guards;
};
