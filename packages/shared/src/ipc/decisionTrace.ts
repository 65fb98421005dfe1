import { z } from 'zod';
import { epochMs } from '../schema.ts';

export const DecisionTraceAlternative = z.object({ id: z.string(), probability: z.number() });
export type DecisionTraceAlternative = z.infer<typeof DecisionTraceAlternative>;

/** One decision that the decision service was asked for: identifiers and numbers, never a text that somebody wrote. */
export const DecisionTraceEntry = z.object({
  at: epochMs().int(),
  workspaceId: z.string().nullable(),
  missionId: z.string().nullable(),
  squadId: z.string().nullable(),
  decision: z.string(),
  adapter: z.string().nullable(),
  agentId: z.string().nullable(),
  taskType: z.string().nullable(),
  cardId: z.string().nullable(),
  paneId: z.string().nullable(),
  candidates: z.array(z.string()),
  chosen: z.string().nullable(), // null: nothing was decided, and `fallback` says why
  confidence: z.number().nullable(),
  guard: z.number().nullable(),
  alternatives: z.array(DecisionTraceAlternative),
  provider: z.string().nullable(),
  latencyMs: z.number().nullable(),
  usd: z.number().nullable(),
  inputTokens: z.number().nullable(),
  outputTokens: z.number().nullable(),
  fallback: z.string().nullable(),
  enforcement: z.string().nullable(), // set when a decided resource was replaced afterwards
  outcome: z.string().nullable(), // how the card ended, and what it cost
  costUsd: z.number().nullable(),
});
export type DecisionTraceEntry = z.infer<typeof DecisionTraceEntry>;
