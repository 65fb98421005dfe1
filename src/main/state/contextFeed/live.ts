import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { BoardCard } from '@halvek/shared/domain/board';
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';

/** A mission as it stands now. */
export interface ContextLiveContext {
  workspaceId: string;
  /** Empty when the workspace is gone. */
  workspacePath: string;
  missionId: string;
  /** The folder of the mission's branch. */
  worktree: string | null;
  branch: string | null;
  boardColumns: { id: string; title: string; role: BoardColumnRole | null }[];
  cards: Pick<BoardCard, 'id' | 'title' | 'description' | 'columnId' | 'assigneePaneId' | 'docs'>[];
  livePanes: {
    paneId: string;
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
