/** How the context engine and the contexts that it watches are doing. */
import { z } from 'zod';
import { count, epochMs } from '../../schema.ts';

/** The context pressure of a mission, as the maestro's wait tool reports it. `pct` is a fraction of the limit. */
export const ContextDigest = z.object({
  panesNearLimit: z.array(z.object({ paneId: z.string(), contextTokens: z.int(), pct: z.number() })),
  maestro: z.object({
    contextTokens: z.int(),
    limit: z.int().nullable(), // null: off
    pct: z.number().nullable(),
    recycleRecommended: z.boolean(),
  }),
  recycle: z // set when the maestro is above its limit
    .object({
      required: z.literal(true),
      contextTokens: z.int(),
      limit: z.int(),
      rotationsLeft: count(), // waits left before the tool refuses
    })
    .nullable(),
});
export type ContextDigest = z.infer<typeof ContextDigest>;

export const ContextEngineStatus = z.object({
  enabled: z.boolean(),
  degraded: z.boolean(), // on, but without a working store or with a broken part
  error: z.string().nullable(),
  dbPath: z.string().nullable(),
  dbBytes: count(),
  queueDepth: count(),
  counts: z.object({
    blocks: z.int(),
    facts: z.int(),
    episodes: z.int(),
    artifacts: z.int(),
    briefings: z.int(),
    recycles: z.int(),
  }),
  lastIngestAt: epochMs().nullable(),
});
export type ContextEngineStatus = z.infer<typeof ContextEngineStatus>;

/** For one mission, or for all when `missionId` is null. Rates are 0 and medians null where there is nothing to count. */
export const ContextEngineStats = z.object({
  missionId: z.string().nullable(),
  briefings: z.object({
    count: z.int(),
    avgTokens: z.number(),
    avgMeasuredContextTokens: z.number().nullable(),
  }),
  episodes: z.object({
    count: z.int(), // of cards
    doneRate: z.number(),
    reworkRate: z.number(), // delivered cards that came back at least once
    medianUsd: z.number().nullable(),
    medianRequests: z.number().nullable(),
  }),
  search: z.object({ count: z.int(), hitRate: z.number(), misses: z.int() }),
  recycles: z.object({ count: z.int() }),
});
export type ContextEngineStats = z.infer<typeof ContextEngineStats>;

/** One mission, to compare those with the engine on and off. */
export const ContextEngineCompareRow = z.object({
  missionId: z.string(),
  name: z.string(),
  engineOn: z.boolean(),
  usd: z.number(),
  requests: z.int(),
  avgContext: z.number().nullable(), // mean of the cards' peaks
  reworkRate: z.number(),
  briefings: z.int(),
});
export type ContextEngineCompareRow = z.infer<typeof ContextEngineCompareRow>;
