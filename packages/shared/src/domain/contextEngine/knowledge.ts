/** What the context engine keeps about a project: blocks, facts, episodes, artifacts, its file graph and its logs. */
import { z } from 'zod';
import { count, epochMs, text } from '../../schema.ts';
import { AdapterId } from '../adapter.ts';
import { BoardColumnRole } from '../columnRole.ts';

/** Where a piece of knowledge came from. */
export const ContextProvenance = z.enum([
  'user',
  'maestro',
  'project_md', // the project memory file
  'report',
  'card_docs',
  'evidence',
  'pane',
  'distiller', // reserved for background distillation
  'git',
]);
export type ContextProvenance = z.infer<typeof ContextProvenance>;

/** How much a source is trusted, from 0 to 1. */
export const CONTEXT_PROVENANCE_WEIGHT: Record<ContextProvenance, number> = {
  user: 1,
  maestro: 0.9,
  project_md: 0.9,
  report: 0.7,
  card_docs: 0.6,
  evidence: 0.5,
  pane: 0.5,
  distiller: 0.4,
  git: 0.6,
};

export const ContextBlockLabel = z.enum([
  'project:stack',
  'project:architecture',
  'project:conventions',
  'project:decisions',
  'project:pitfalls',
  'project:glossary',
  'mission:notes',
  'mission:decisions',
]);
export type ContextBlockLabel = z.infer<typeof ContextBlockLabel>;

/** The most characters of a block. */
export const CONTEXT_BLOCK_LIMITS: Record<ContextBlockLabel, number> = {
  'project:stack': 20_000,
  'project:architecture': 20_000,
  'project:conventions': 20_000,
  'project:decisions': 20_000,
  'project:pitfalls': 20_000,
  'project:glossary': 20_000,
  'mission:notes': 6000,
  'mission:decisions': 4000,
};

/** A labelled text that a model reads whole. */
export const ContextBlock = z.object({
  id: z.string(),
  workspaceId: z.string(),
  missionId: z.string().nullable(), // null for the project's labels
  label: ContextBlockLabel,
  description: z.string(), // tells a model what the block is for
  value: z.string(),
  limit: z.int().positive(),
  readOnly: z.boolean(), // project blocks change only through the project memory
  source: ContextProvenance,
  updatedAt: epochMs(),
});
export type ContextBlock = z.infer<typeof ContextBlock>;

export const ContextFactKind = z.enum([
  'convention',
  'pitfall',
  'decision',
  'outcome', // of a report
  'file_note',
  'command', // how to build, test or run
  'note', // an entry of the maestro's memory
  'memory_item', // an item of the project memory file
]);
export type ContextFactKind = z.infer<typeof ContextFactKind>;

/** A file that a fact speaks of. */
export const ContextFileRef = z.object({
  path: z.string(), // from the workspace's folder, with "/"
  blobHash: z.string().nullable(), // the versions for which the fact holds, with blanks between; null: unknown
  stale: z.boolean().default(false), // the file changed since
});
export type ContextFileRef = z.infer<typeof ContextFileRef>;

/** A statement about the project. The newest one for a workspace, kind and subject replaces the one before. */
export const ContextFact = z.object({
  id: z.string(),
  workspaceId: z.string(),
  missionId: z.string().nullable(), // null: for the whole workspace
  kind: ContextFactKind,
  subject: text(1, 200),
  statement: text(1, 600),
  tags: z.array(z.string()).default([]),
  source: ContextProvenance,
  sourceRef: z.string().nullable(), // "card:<id>", "report:<pane>:<ms>", "pane:<id>", "memory:<name>" or "user"
  paneId: z.string().nullable(),
  confidence: z.number().min(0).max(1),
  pinned: z.boolean().default(false),
  validFrom: epochMs(),
  invalidAt: epochMs().nullable(), // null: still true
  supersededBy: z.string().nullable(),
  files: z.array(ContextFileRef).default([]),
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type ContextFact = z.infer<typeof ContextFact>;

export const ContextEpisodeKind = z.enum(['card', 'mission']);
export type ContextEpisodeKind = z.infer<typeof ContextEpisodeKind>;

export const ContextEpisodeOutcome = z.enum(['open', 'done', 'failed', 'aborted']);
export type ContextEpisodeOutcome = z.infer<typeof ContextEpisodeOutcome>;

export const ContextTouchedFile = z.object({ path: z.string(), mode: z.enum(['read', 'write']) });
export type ContextTouchedFile = z.infer<typeof ContextTouchedFile>;

/** The history of one card, or of one mission. */
export const ContextEpisode = z.object({
  id: z.string(),
  workspaceId: z.string(),
  missionId: z.string(),
  kind: ContextEpisodeKind,
  cardId: z.string().nullable(), // null for a mission
  taskId: z.string().nullable(),
  title: z.string(),
  description: z.string().default(''),
  columnRole: BoardColumnRole.nullable(),
  assigneePaneId: z.string().nullable(),
  adapter: AdapterId.nullable(),
  model: z.string().nullable(),
  outcome: ContextEpisodeOutcome,
  qaRoundTrips: count().default(0), // times that the card came back from QA
  blockedCount: count().default(0), // reports that said "blocked"
  filesTouched: z.array(ContextTouchedFile).default([]),
  costUsd: z.number().min(0).default(0),
  requests: count().default(0),
  contextPeak: count().default(0), // tokens
  startedAt: epochMs(),
  finishedAt: epochMs().nullable(),
  lastReport: z.string().nullable(),
  summary: z.string().nullable(),
  updatedAt: epochMs(),
});
export type ContextEpisode = z.infer<typeof ContextEpisode>;

export const ContextArtifactKind = z.enum(['card_docs', 'report', 'evidence']);
export type ContextArtifactKind = z.infer<typeof ContextArtifactKind>;

/** The longest body that the store keeps; longer ones are cut and marked. */
export const CONTEXT_ARTIFACT_MAX_BODY = 64 * 1024;

/** A text kept for search: card documentation, a final report or an evidence file. */
export const ContextArtifact = z.object({
  id: z.string(),
  workspaceId: z.string(),
  missionId: z.string(),
  cardId: z.string().nullable(),
  kind: ContextArtifactKind,
  title: z.string(),
  body: z.string(), // empty for evidence that isn't text
  truncated: z.boolean().default(false),
  path: z.string().nullable(), // absolute; of evidence only
  mimeType: z.string().nullable(),
  source: ContextProvenance,
  createdAt: epochMs(),
});
export type ContextArtifact = z.infer<typeof ContextArtifact>;

export const ContextFileEdgeKind = z.enum(['import', 'cochange']);
export type ContextFileEdgeKind = z.infer<typeof ContextFileEdgeKind>;

/** Two files of a workspace that belong together. */
export const ContextFileEdge = z.object({
  workspaceId: z.string(),
  src: z.string(),
  dst: z.string(),
  kind: ContextFileEdgeKind,
  weight: z.number().positive(),
});
export type ContextFileEdge = z.infer<typeof ContextFileEdge>;

/** An attempt to replace a maestro whose context grew too large by a fresh process. */
export const ContextRecycle = z.object({
  id: z.string(),
  missionId: z.string(),
  at: epochMs(),
  contextTokens: z.int(),
  limit: z.int(),
  briefText: z.string(), // what the fresh maestro started from; empty when there is none
  briefTokens: z.int(),
  outcome: z.enum(['restarted', 'refused', 'paused']),
  reason: z.string().nullable(),
});
export type ContextRecycle = z.infer<typeof ContextRecycle>;

export const ContextEventKind = z.enum(['ingest', 'search', 'briefing', 'recycle', 'prune', 'error']);
export type ContextEventKind = z.infer<typeof ContextEventKind>;

/** A line of the engine's log. */
export const ContextEvent = z.object({
  id: z.int(),
  at: epochMs(),
  kind: ContextEventKind,
  workspaceId: z.string().nullable(),
  missionId: z.string().nullable(),
  detail: z.string(),
  hits: z.int().nullable(), // of a search
});
export type ContextEvent = z.infer<typeof ContextEvent>;

/** Pushed to the UI when the engine has something new. */
export const ContextEngineChanged = z.object({
  kind: z.enum(['ingest', 'briefing', 'recycle', 'status']),
  workspaceId: z.string().nullable(),
  missionId: z.string().nullable(),
});
export type ContextEngineChanged = z.infer<typeof ContextEngineChanged>;
