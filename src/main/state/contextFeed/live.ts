import path from 'node:path';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { BoardCard } from '@halvek/shared/domain/board';
import { type BoardColumnRole, columnRole } from '@halvek/shared/domain/columnRole';
import type { Pane } from '@halvek/shared/domain/pane';
import { WorktreeService } from '../../project/worktrees.ts';
import { requireMission } from '../board/checks.ts';
import type { StateContext } from '../core/context.ts';

/** A mission as it stands now. */
export interface ContextLiveContext {
  workspaceId: string;
  /** Empty when the workspace is gone. */
  workspacePath: string;
  missionId: string;
  /** The folder of the mission's branch. */
  worktree: string | null;
  branch: string | null;
  /** Whether its agents can commit. */
  hasGit: boolean;
  boardColumns: { id: string; title: string; role: BoardColumnRole | null }[];
  cards: Pick<BoardCard, 'id' | 'title' | 'description' | 'columnId' | 'assigneePaneId' | 'docs'>[];
  livePanes: {
    paneId: string;
    label: string;
    byPerson: boolean;
    /** Its role in the catalogue. */
    agentId: string | null;
    adapter: AdapterId;
    model: string;
    cardIds: string[];
    contextTokens: number;
    /** Relative to the worktree or the workspace; absolute outside of it. */
    filesTouched: string[];
    pendingPrompt: boolean;
  }[];
  maestro: { paneId: string | null; contextTokens: number; outputTokens: number };
  paneContextLimit: number | null;
  missionUsd: number;
}

/** Tools name files by absolute paths; agents read short ones better. */
const relativeTo = (root: string, file: string): string => {
  const relative = root ? path.relative(root, file) : '..';
  return relative.startsWith('..') ? file : relative;
};

export const createLiveView =
  (ctx: StateContext<'missions' | 'panes' | 'workspaces'>) =>
  async (missionId: string): Promise<ContextLiveContext> => {
    const { state, store } = ctx;
    const { workspaceId, worktree: branch } = requireMission(ctx, missionId);
    const workspacePath = state.workspaces.findWorkspace(workspaceId)?.path ?? '';
    const worktrees = new WorktreeService(workspacePath);
    const worktree = branch && workspacePath ? await worktrees.projectFolderOf(branch) : null;
    const hasGit = worktree !== null || (workspacePath !== '' && (await worktrees.isRepo()));
    const root = worktree ?? workspacePath;
    const mission = requireMission(ctx, missionId); // it may have been deleted meanwhile
    const { boardColumns, boardCards, panes, settings } = store.snapshot;
    const cards = boardCards.filter((card) => card.missionId === missionId);
    const open = panes.filter((pane) => pane.missionId === missionId && pane.closedAt === null);
    const maestro = open.find(({ engine }) => engine === 'maestro');
    const cardIdsOf = (paneId: string) =>
      cards.filter(({ assigneePaneId }) => assigneePaneId === paneId).map(({ id }) => id);
    /** An executor at rest without a card works on no file, whatever it has read last. The person's agents get no cards. */
    const filesOf = ({ id, status, byPerson }: Pane) =>
      status === 'idle' && !byPerson && cardIdsOf(id).length === 0 ? [] : state.panes.paneFilesTouched(id);

    return {
      workspaceId,
      workspacePath,
      missionId,
      worktree,
      branch,
      hasGit,
      boardColumns: boardColumns
        .filter((column) => column.missionId === missionId)
        .map((column) => ({ id: column.id, title: column.title, role: columnRole(column) })),
      cards: cards.map(({ id, title, description, columnId, assigneePaneId, docs }) => ({
        id,
        title,
        description,
        columnId,
        assigneePaneId,
        docs,
      })),
      livePanes: open
        .filter(({ engine }) => engine !== 'maestro')
        .map((pane) => ({
          paneId: pane.id,
          label: pane.label,
          byPerson: pane.byPerson,
          agentId: pane.agentId,
          adapter: pane.adapter,
          model: pane.model,
          cardIds: cardIdsOf(pane.id),
          contextTokens: pane.metrics.contextTokens,
          filesTouched: filesOf(pane).map((file) => relativeTo(root, file)),
          pendingPrompt: state.panes.pendingPrompt(pane.id) !== null,
        })),
      maestro: {
        paneId: maestro?.id ?? null,
        contextTokens: maestro?.metrics.contextTokens ?? 0,
        outputTokens: maestro?.metrics.outputTokens ?? 0,
      },
      paneContextLimit: settings.paneContextLimit,
      missionUsd: mission.usd,
    };
  };
