import { z } from 'zod';
import { BRIEFING_BUDGET_DEFAULT, BRIEFING_BUDGET_MAX, BRIEFING_BUDGET_MIN } from './briefing.ts';

/** The user's settings of the context engine. */
export const ContextEngineSettings = z.object({
  enabled: z.boolean().default(true),
  maestroContextLimit: z.int().positive().nullable().default(160_000), // tokens; above it the maestro is recycled
  briefingBudgetTokens: z.int().min(BRIEFING_BUDGET_MIN).max(BRIEFING_BUDGET_MAX).default(BRIEFING_BUDGET_DEFAULT),
  paneNearLimitPct: z.number().min(0.5).max(0.95).default(0.75), // of the pane context limit
  pilotSearchCharBudget: z.int().positive().default(30_000), // characters that one pane may pull through searches
  checkpointNudge: z.boolean().optional(),
  vector: z.enum(['off', 'shadow', 'on']).optional(),
});
export type ContextEngineSettings = z.infer<typeof ContextEngineSettings>;
