import { z } from 'zod';
import { count, epochMs } from '../schema.ts';
import type { Locale } from '../texts/locale.ts';
import { AdapterId, Effort } from './adapter.ts';
import { Attachment } from './attachment.ts';
import { BoardAttachment, type BoardCard, type BoardColumn, openBoardCards } from './board.ts';
import { MaestroBackend } from './maestroBackend.ts';
import { ProjectStack } from './projectStack.ts';
import { SkillReview } from './skillReview.ts';
import { SubscriptionWindowKind } from './subscriptionUsage.ts';

/** The `summary` of a mission that its cost ceiling stopped. */
export const BUDGET_ABORT_SUMMARY = 'orçamento excedido';

/** `BUDGET_ABORT_SUMMARY` is stored in one wording, as it is read back; it is put into English only for showing. */
export const shownSummary = (summary: string, locale: Locale): string =>
  summary === BUDGET_ABORT_SUMMARY && locale === 'en' ? 'budget exceeded' : summary;

/** How the user composed the mission; a label only. */
export const MissionMode = z.enum(['free', 'squad', 'agentic']);
export type MissionMode = z.infer<typeof MissionMode>;

export const MissionStatus = z.enum(['draft', 'planning', 'running', 'paused', 'merging', 'done', 'aborted', 'failed']);
export type MissionStatus = z.infer<typeof MissionStatus>;

/** In these a mission works: its workspace can't be closed, and a restart would interrupt it. */
export const BUSY_MISSION: readonly MissionStatus[] = ['planning', 'running', 'merging'];
export const MISSION_LIVE_STATUSES: readonly MissionStatus[] = [...BUSY_MISSION, 'paused'];
export const MISSION_ENDED: readonly MissionStatus[] = ['done', 'aborted', 'failed'];

/** Nothing new may begin in it: the user has paused it, or it is over. */
export const missionStopped = ({ status }: { status: MissionStatus }): boolean =>
  status === 'paused' || MISSION_ENDED.includes(status);

/** What a mission has used of one subscription window; one entry for each adapter and kind. */
export const MissionUsageWindow = z.object({
  adapter: AdapterId,
  kind: SubscriptionWindowKind,
  consumedPct: z.number().min(0), // percentage points since the mission started
  lastUtilization: z.number(), // the last reading, from which the next difference is taken
  resets: count(),
  updatedAt: epochMs().int(),
});
export type MissionUsageWindow = z.infer<typeof MissionUsageWindow>;

/** A brief that a maestro carries out on one workspace. */
export const Mission = z.object({
  id: z.string(),
  workspaceId: z.string(),
  name: z.string(),
  mode: MissionMode,
  squadId: z.string().nullable(),
  maestro: MaestroBackend,
  brief: z.string(), // the user's own text only
  attachments: z.array(Attachment).default([]),
  worktree: z.string().nullable(), // its branch
  status: MissionStatus,
  archived: z.boolean(),
  usd: z.number().min(0), // open panes plus the retired ones below; never falls
  inputTokens: count(),
  outputTokens: count(),
  retiredUsd: z.number().min(0).default(0), // of panes that have left the snapshot
  retiredInputTokens: count().default(0),
  retiredOutputTokens: count().default(0),
  maxUsd: z.number().positive().nullable(), // the cost ceiling
  startedAt: epochMs(),
  finishedAt: epochMs().nullable(),
  summary: z.string().nullable(),
  abortedByBudget: z.boolean().default(false),
  closeAskedAt: epochMs().nullable().default(null), // the maestro asked the user whether to close
  closeConfirmedAt: epochMs().nullable().default(null), // the user said yes; the maestro can't write it
  unheard: z.array(z.string()).default([]), // what the user has written and no maestro has heard yet, the oldest first
  skillReview: SkillReview.nullable().default(null),
  e2e: z.boolean().default(false), // a visible end-to-end test was asked for
  scheduled: z.boolean().default(false), // repeats on purpose, so an identical brief is no reason to skip it
  figmaSourceIds: z.array(z.string()).default([]),
  modelPool: z.array(z.string()).default([]), // empty: the squad's
  agentModels: z.record(z.string(), z.string()).default({}), // by agent id
  stack: ProjectStack.prefault({}),
  missionUsage: z.array(MissionUsageWindow).default([]),
  evidence: z.array(BoardAttachment).default([]), // files of which nobody knows for which card they were made
  effort: Effort.nullable().default(null), // wins over agent and squad, yields to a pane's own
});
export type Mission = z.infer<typeof Mission>;

export const isLiveMission = ({ archived, status }: Pick<Mission, 'archived' | 'status'>): boolean =>
  !archived && MISSION_LIVE_STATUSES.includes(status);

export const missionStoppedByBudget = (mission: Pick<Mission, 'status' | 'abortedByBudget' | 'summary'>): boolean =>
  mission.status === 'aborted' &&
  // Older missions tell it by their summary alone.
  (mission.abortedByBudget || mission.summary?.trim().toLowerCase() === BUDGET_ABORT_SUMMARY);

/** A stopped mission, and a finished one whose board still has open cards. */
export const missionResumable = (
  mission: Pick<Mission, 'id' | 'status'>,
  columns: readonly BoardColumn[],
  cards: readonly BoardCard[],
): boolean =>
  ['paused', 'failed', 'aborted'].includes(mission.status) ||
  (mission.status === 'done' && openBoardCards(mission.id, columns, cards).length > 0);

/** The new ceiling when the user adds to the budget: above the old one and above what is spent. */
export const raiseMissionBudget = (mission: Pick<Mission, 'maxUsd' | 'usd'>, incrementUsd: number): number =>
  Math.max(mission.maxUsd ?? 0, Math.ceil(mission.usd)) + incrementUsd;
