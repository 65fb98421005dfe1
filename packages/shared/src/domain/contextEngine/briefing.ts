/** Briefings, the texts that prepare an executor pane for one task, and the check of a plan before it starts. */
import { z } from 'zod';
import { count, epochMs } from '../../schema.ts';
import { own } from '../../values.ts';
import { AdapterId } from '../adapter.ts';
import { ContextHitKind } from './search.ts';

/** The sections of a briefing, in their order. */
export const BriefingSectionId = z.enum([
  'WHERE',
  'TASK',
  'CONVENTIONS',
  'PITFALLS',
  'PRIOR_ART',
  'RELATED_FILES',
  'VALIDATION',
  'BOARD_PROTOCOL',
  'PRIOR_PROGRESS', // only when a pane takes over from another
]);
export type BriefingSectionId = z.infer<typeof BriefingSectionId>;

/** Shares of the tokens left for content. The two sections without one are fixed texts that always appear. */
export const BRIEFING_SECTION_SHARES: Record<BriefingSectionId, number> = {
  WHERE: 0,
  TASK: 0.25,
  CONVENTIONS: 0.15,
  PITFALLS: 0.15,
  PRIOR_ART: 0.15,
  RELATED_FILES: 0.1,
  VALIDATION: 0.1,
  BOARD_PROTOCOL: 0,
  PRIOR_PROGRESS: 0.3,
};

/** Tokens of a whole briefing. */
export const BRIEFING_BUDGET_MIN = 600;
export const BRIEFING_BUDGET_DEFAULT = 1200;
export const BRIEFING_BUDGET_MAX = 2500;

/** By adapter or model id; everything else takes the default. */
export const BRIEFING_CHARS_PER_TOKEN = {
  claude: 3.8,
  codex: 4,
  gemini: 4,
  evu: 4.2,
  'evu-core': 4.2,
  'evu-max': 4.1,
  default: 4,
};

export const charsPerToken = (adapterOrModel: string): number =>
  own(BRIEFING_CHARS_PER_TOKEN, adapterOrModel) ?? BRIEFING_CHARS_PER_TOKEN.default;

/** About how many tokens a text takes. */
export const estimateTokens = (text: string, adapterOrModel: string): number =>
  Math.ceil(text.length / charsPerToken(adapterOrModel));

export const BriefingTask = z.object({
  title: z.string().min(1),
  description: z.string().default(''),
  acceptance: z.array(z.string()).default([]),
  files: z.array(z.string()).default([]), // that the task is known to touch
});
export type BriefingTask = z.infer<typeof BriefingTask>;

export const BriefingRequest = z.object({
  workspaceId: z.string(),
  missionId: z.string(),
  cardId: z.string().optional(),
  paneId: z.string().optional(),
  task: BriefingTask,
  adapter: AdapterId,
  model: z.string().optional(),
  budgetTokens: z.int().default(BRIEFING_BUDGET_DEFAULT), // the compiler brings it into the bounds
  include: z.array(BriefingSectionId).optional(), // whole, whatever the budget
  exclude: z.array(BriefingSectionId).optional(), // wins over `include`
  handoffFromPaneId: z.string().optional(),
  pinnedFactIds: z.array(z.string()).default([]), // kept even when stale
});
export type BriefingRequest = z.infer<typeof BriefingRequest>;

export const BriefingSection = z.object({ id: BriefingSectionId, tokens: count(), itemCount: count() });
export type BriefingSection = z.infer<typeof BriefingSection>;

/** A record that went into a briefing. */
export const BriefingSource = z.object({ kind: ContextHitKind, id: z.string(), sourceRef: z.string().nullable() });
export type BriefingSource = z.infer<typeof BriefingSource>;

export const Briefing = z.object({
  id: z.string(),
  request: BriefingRequest,
  text: z.string(),
  tokensEstimate: count(),
  sections: z.array(BriefingSection),
  sources: z.array(BriefingSource),
  omitted: z.array(z.object({ sectionId: BriefingSectionId, reason: z.string() })),
  warnings: z.array(z.string()),
  createdAt: epochMs(),
  paneId: z.string().nullable(), // where it was sent
  measuredContextTokens: z.int().nullable(), // the pane's context, first measured after the prompt
});
export type Briefing = z.infer<typeof Briefing>;

/** A task of a plan that the maestro wants checked before it hands it out. */
export const PlanCheckTask = z.object({
  id: z.string(),
  title: z.string().min(1),
  description: z.string().default(''),
  files: z.array(z.string()).default([]),
});
export type PlanCheckTask = z.infer<typeof PlanCheckTask>;

/** Two tasks that will probably touch the same files. */
export const PlanCheckConflict = z.object({
  a: z.string(),
  b: z.string(),
  files: z.array(z.string()),
  suggestion: z.enum(['serialize', 'split-file']),
});
export type PlanCheckConflict = z.infer<typeof PlanCheckConflict>;

/** What similar cards cost in the past; null where there are none. */
export const PlanCheckPrior = z.object({
  taskId: z.string(),
  sampleSize: count(),
  medianUsd: z.number().nullable(),
  medianRequests: z.number().nullable(),
  p90ContextPeak: z.number().nullable(),
  byAdapter: z.array(
    z.object({
      adapter: AdapterId,
      sampleSize: z.int(),
      doneRate: z.number().min(0).max(1),
      medianUsd: z.number().nullable(),
    }),
  ),
  suggestion: z.enum(['ok', 'split']),
});
export type PlanCheckPrior = z.infer<typeof PlanCheckPrior>;

export const PlanCheckResult = z.object({
  predictedFiles: z.array(z.object({ taskId: z.string(), files: z.array(z.string()) })),
  conflicts: z.array(PlanCheckConflict),
  priors: z.array(PlanCheckPrior),
  warnings: z.array(z.string()),
});
export type PlanCheckResult = z.infer<typeof PlanCheckResult>;
