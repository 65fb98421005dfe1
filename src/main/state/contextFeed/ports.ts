/** What the state tells the context engine, and asks of it. */
import type { BoardAttachment, BoardCard } from '@halvek/shared/domain/board';
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import type { ContextRecycle } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Pane } from '@halvek/shared/domain/pane';
import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import type { Task } from '@halvek/shared/domain/task';
import type { ContextLiveContext } from './live.ts';

/** The project memory's ingestion: each call queues work and returns at once. */
export interface ContextHooks {
  onWorkspaceOpened(event: { workspaceId: string; workspacePath: string; at: number }): void;
  onProjectMemoryChanged(event: {
    workspaceId: string;
    workspacePath: string;
    tree: ProjectMemoryTree;
    at: number;
  }): void;
  onPaneToolUse(event: {
    workspaceId: string;
    missionId: string;
    paneId: string;
    tool: string;
    detail: string;
    at: number;
  }): void;
  onPaneClosed(event: {
    workspaceId: string;
    missionId: string | null;
    pane: Pane;
    cardIds: string[];
    at: number;
  }): void;
  onTaskChanged(event: { workspaceId: string; missionId: string; task: Task; at: number }): void;
  onCardChanged(event: {
    workspaceId: string;
    missionId: string;
    card: BoardCard;
    columnRole: BoardColumnRole | null;
    change: 'created' | 'updated' | 'moved' | 'deleted';
    at: number;
  }): void;
  onEvidence(event: {
    workspaceId: string;
    missionId: string;
    cardId: string;
    attachment: BoardAttachment;
    at: number;
  }): void;
  onReport(event: {
    workspaceId: string;
    missionId: string;
    paneId: string;
    /** The folder in which the pane does its work; null for one that checks that of others, or has closed. */
    worksIn: string | null;
    cardId: string | null;
    status: string;
    summary: string;
    needsDecision: string | null;
    at: number;
  }): void;
  onMissionFinished(event: { workspaceId: string; mission: Mission; outcome: 'done' | 'aborted'; at: number }): void;
  onMemorySet(event: { workspaceId: string; missionId: string | null; key: string; value: string; at: number }): void;
}

export interface ContextEnginePort {
  readonly enabled: boolean;
  readonly settings: ContextEngineSettings;
  readonly hooks: ContextHooks;
  forgetPane(paneId: string): void;
  bootMemory(workspaceId: string, workspacePath: string, summary: string): Promise<string>;
  recycle: {
    canRecycle(
      missionId: string,
      now: number,
    ): { ok: true } | { ok: false; code: 'MISSION_PAUSED' | 'RATE_LIMITED'; message: string };
    /** What the mission's maestros have noted for the ones after them; empty without any. */
    notes(workspaceId: string, missionId: string): string;
    brief(live: ContextLiveContext, resumeText: string): { text: string; tokens: number };
    record(entry: Omit<ContextRecycle, 'id'>): void;
  };
}
