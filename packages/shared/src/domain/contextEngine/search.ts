/** What the context engine is asked, and what it finds. */
import { z } from 'zod';
import { epochMs } from '../../schema.ts';
import { ContextEpisodeOutcome, ContextFileEdgeKind } from './knowledge.ts';

export const ContextHitKind = z.enum(['fact', 'episode', 'artifact', 'block']);
export type ContextHitKind = z.infer<typeof ContextHitKind>;

export const ContextQuery = z.object({
  workspaceId: z.string(),
  missionId: z.string().optional(),
  text: z.string().min(1),
  kinds: z.array(ContextHitKind).optional(), // none: every kind
  filePaths: z.array(z.string()).max(32).optional(), // records about these files and their neighbours rank higher
  limit: z.int().min(1).max(50).default(10),
  maxCharsPerHit: z.int().min(80).max(4000).default(600),
  includeStale: z.boolean().default(false), // facts whose files changed since, too
});
export type ContextQuery = z.infer<typeof ContextQuery>;

export const ContextHit = z.object({
  id: z.string(),
  kind: ContextHitKind,
  title: z.string(),
  text: z.string(),
  score: z.number(),
  why: z.array(z.string()), // reasons for its rank
  stale: z.boolean(), // a fact whose files changed since
  sourceRef: z.string().nullable(),
  missionId: z.string().nullable(),
  paths: z.array(z.string()),
  updatedAt: epochMs(),
});
export type ContextHit = z.infer<typeof ContextHit>;

export const ContextSearchResult = z.object({
  hits: z.array(ContextHit), // best first
  partial: z.boolean(), // the time limit cut the search short
  tookMs: z.number(),
});
export type ContextSearchResult = z.infer<typeof ContextSearchResult>;

/** What the engine knows about one file. */
export const ContextFileNotes = z.object({
  path: z.string(),
  exists: z.boolean(),
  stale: z.boolean(),
  facts: z.array(ContextHit),
  episodes: z.array(
    z.object({
      cardId: z.string().nullable(),
      title: z.string(),
      outcome: ContextEpisodeOutcome,
      at: epochMs(), // its end, else its last update
    }),
  ),
  neighbours: z.array(z.object({ path: z.string(), kind: ContextFileEdgeKind, weight: z.number() })),
  liveEditors: z.array(z.object({ paneId: z.string(), cardIds: z.array(z.string()) })), // warns of collisions
});
export type ContextFileNotes = z.infer<typeof ContextFileNotes>;
