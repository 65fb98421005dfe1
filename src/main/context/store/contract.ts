/**
 * What a store of the context engine does. Reads never fail: they give nothing instead. Writes fail, and leave nothing of
 * themselves behind. What only counts or logs is silent.
 */
import type { Briefing } from '@halvek/shared/domain/contextEngine/briefing';
import type {
  ContextArtifact,
  ContextArtifactKind,
  ContextBlock,
  ContextBlockLabel,
  ContextEpisode,
  ContextEpisodeOutcome,
  ContextEvent,
  ContextEventKind,
  ContextFact,
  ContextFactKind,
  ContextFileEdge,
  ContextFileRef,
  ContextRecycle,
  ContextTouchedFile,
} from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextFileNotes } from '@halvek/shared/domain/contextEngine/search';
import type {
  ContextEngineCompareRow,
  ContextEngineStats,
  ContextEngineStatus,
} from '@halvek/shared/domain/contextEngine/status';
import type { ContextEngineQualitySource } from '@halvek/shared/ipc/records';
import { DomainError } from '../../common/domainError.ts';
import type { TermCounts } from '../search/match.ts';

export class ContextDegradedError extends DomainError {
  constructor(reason?: string | null) {
    super('CONTEXT_DEGRADED', reason ? `CONTEXT_DEGRADED: ${reason}` : 'CONTEXT_DEGRADED');
  }
}

/** Narrows a list only when it is given and not empty. */
type Id = string | null | undefined;
type Optional<T, K extends keyof T> = Omit<T, K> & { [Key in K]?: T[Key] | undefined };

export type NewBlock = Optional<Omit<ContextBlock, 'updatedAt'>, 'id'>;
export type NewFact = Optional<Omit<ContextFact, 'createdAt' | 'updatedAt' | 'files'>, 'id'> & {
  files: Optional<ContextFileRef, 'stale'>[];
};
export type NewEpisode = Optional<
  Omit<ContextEpisode, 'updatedAt'>,
  'id' | 'description' | 'qaRoundTrips' | 'blockedCount' | 'filesTouched' | 'costUsd' | 'requests' | 'contextPeak'
>;
export type NewArtifact = Optional<Omit<ContextArtifact, 'createdAt'>, 'id'>;
export type FactPatch = Partial<Pick<ContextFact, 'pinned' | 'confidence' | 'invalidAt'>>;

export interface FactFilter {
  workspaceId: string;
  /** Narrows to the mission's facts and those of the whole workspace. */
  missionId?: Id;
  kind?: ContextFactKind | undefined;
  /** Who said it. */
  paneIds?: readonly string[] | undefined;
  includeInvalid?: boolean;
  paths?: readonly string[] | undefined;
  /** Only facts that name no file. */
  ofNoFile?: boolean;
  /** Only facts about a file that has changed since. */
  staleOnly?: boolean;
  pinnedFirst?: boolean;
  limit: number;
  offset?: number;
}

export interface EpisodeFilter {
  workspaceId: string;
  missionId?: Id;
  cardId?: Id;
  outcome?: ContextEpisodeOutcome | undefined;
  /** Only cards that have ended, as an open one tells of nothing that was done. */
  endedCards?: boolean | undefined;
  paths?: readonly string[] | undefined;
  limit: number;
}

export type ContextArtifactSummary = Pick<ContextArtifact, 'id' | 'title' | 'body' | 'kind' | 'cardId' | 'createdAt'>;
export type ContextArtifactView = ContextArtifactSummary &
  Pick<ContextArtifact, 'workspaceId' | 'missionId' | 'source'> & { paths: string[] };

export interface ContextGraphFile {
  path: string;
  size: number;
  language: string | null;
  blobHash: string | null;
}
/** The hash, in the graph, of a file that facts tell of and that lies nowhere any more: no fact has seen such a version. */
export const GONE = '0'.repeat(40);
/** The store adds the workspace. */
export type GraphEdge = Omit<ContextFileEdge, 'workspaceId'>;
export type ContextNeighbour = ContextFileNotes['neighbours'][number];

export type FtsTable = 'facts' | 'episodes' | 'artifacts' | 'blocks';
export interface ContextFtsHit {
  id: string;
  /** Negative; lower is better. */
  bm25: number;
}

export interface ContextRetrievalCall {
  source: ContextEngineQualitySource;
  corpusBucket: 'cold' | 'warm';
  empty: boolean;
  underfilled: boolean;
  staleDropped: number;
  scores: readonly number[];
  workspaceId: string | null;
  missionId: string | null;
}

/** The sum of all calls of one source and bucket. */
export interface ContextRetrievalRollup extends Pick<ContextRetrievalCall, 'source' | 'corpusBucket'> {
  total: number;
  empty: number;
  underfilled: number;
  staleDropped: number;
  scoreHistogram: number[];
  updatedAt: number;
}

export interface ContextVectorCounter {
  counter: string;
  value: number;
  updatedAt: number;
}

export interface ContextCardOutcome extends Pick<ContextEpisode, 'assigneePaneId' | 'outcome' | 'costUsd'> {
  cardId: string;
}

/** What every outcome has. The other fields are those of the writer. */
export interface ContextDecisionOutcome {
  recordedAt: number;
  workspaceId: string | null;
  missionId: string | null;
}

export interface ContextPruneResult {
  events: number;
  artifactBodies: number;
  facts: number;
  dbBytes: number;
}

export interface CorpusSize {
  /** Valid ones. */
  facts: number;
  episodes: number;
}

export interface ContextStoreRead {
  status(): ContextEngineStatus;
  getBlocks(workspaceId: string, missionId: string | null): ContextBlock[];
  getBlock(workspaceId: string, missionId: string | null, label: ContextBlockLabel): ContextBlock | null;
  getBlockById(id: string): ContextBlock | null;
  findFacts(filter: FactFilter): ContextFact[];
  /** As `findFacts`, and counts all that match: 30 ms at 100,000. */
  listFacts(filter: FactFilter): { facts: ContextFact[]; total: number };
  /** What a person has marked as wrong in the project's memory; the latest first. */
  struckOut(workspaceId: string): Pick<ContextFact, 'subject' | 'sourceRef' | 'statement'>[];
  getFact(id: string): ContextFact | null;
  listEpisodes(filter: EpisodeFilter): ContextEpisode[];
  getEpisode(id: string): ContextEpisode | null;
  getEpisodeByCard(missionId: string, cardId: string): ContextEpisode | null;
  listArtifacts(filter: {
    missionId?: Id;
    cardId?: Id;
    kind?: ContextArtifactKind;
    limit: number;
  }): ContextArtifactSummary[];
  getArtifact(id: string): ContextArtifactView | null;
  /** Those that are near few others, so that it says something: not the lock file, nor what a first commit holds. */
  closeNeighbours(workspaceId: string, paths: readonly string[], limit: number): ContextNeighbour[];
  /** The files that a text may mean by such a name: a whole path or its end, with or without the extension. */
  filesNamed(mission: { workspaceId: string; missionId: string }, names: readonly string[]): string[];
  neighbours(workspaceId: string, paths: readonly string[], limit: number): ContextNeighbour[];
  /** The hashes of those paths that the file graph lists; `GONE` for those that facts remember. */
  fileHashes(workspaceId: string, paths: readonly string[]): Map<string, string | null>;
  /** The terms must be words without a quote in them. */
  countTerms(terms: readonly string[]): TermCounts;
  ftsQuery(table: FtsTable, match: string, workspaceId: string, limit: number): ContextFtsHit[];
  listBriefings(filter: { workspaceId?: Id; missionId?: Id; paneId?: Id; limit: number }): Briefing[];
  hasBriefing(id: string): boolean;
  latestBriefingForPane(paneId: string): Briefing | null;
  listRecycles(filter: { missionIds: readonly string[]; limit: number }): ContextRecycle[];
  listEvents(filter: { kind?: ContextEventKind | undefined; limit: number }): ContextEvent[];
  pilotCharsUsed(paneId: string): number;
  stats(filter: { workspaceId?: Id; missionId?: Id }): ContextEngineStats;
  compare(filter: { workspaceId?: Id; limit: number }): ContextEngineCompareRow[];
  /** Each kind of record is counted no further than `upTo`. */
  corpusSize(workspaceId: string, upTo?: number): CorpusSize;
  retrievalQuality(): ContextRetrievalRollup[];
}

export interface ContextStore extends ContextStoreRead {
  upsertWorkspace(id: string, path: string, at: number): void;
  upsertBlock(block: NewBlock): ContextBlock;
  insertFact(fact: NewFact): ContextFact;
  supersedeFact(oldId: string, newId: string, at: number): void;
  updateFact(id: string, patch: FactPatch): ContextFact | null;
  upsertEpisode(episode: NewEpisode): ContextEpisode;
  addEpisodeFiles(episodeId: string, files: readonly ContextTouchedFile[]): void;
  insertArtifact(artifact: NewArtifact): string;
  /** The one write that lets others in between. Cut off, it leaves the workspace without a head. */
  replaceFileGraph(
    workspaceId: string,
    head: string | null,
    files: readonly ContextGraphFile[],
    edges: readonly GraphEdge[],
    signal?: AbortSignal,
  ): Promise<void>;
  saveBriefing(briefing: Briefing): void;
  setBriefingMeasured(briefingId: string, contextTokens: number): void;
  insertRecycle(recycle: Omit<ContextRecycle, 'id'>): ContextRecycle;
  /** Gives the pane's new total. */
  addPilotChars(paneId: string, chars: number): number;
  prune(options: { workspaceId?: Id; compact: boolean; now: number }): ContextPruneResult;
  reset(): void;
  close(): void;

  logEvent(event: Omit<ContextEvent, 'id'>): void;
  recordRetrieval(call: ContextRetrievalCall): void;
}

export const EMPTY_STATS: ContextEngineStats = {
  missionId: null,
  briefings: { count: 0, avgTokens: 0, avgMeasuredContextTokens: null },
  episodes: { count: 0, doneRate: 0, reworkRate: 0, medianUsd: null, medianRequests: null },
  search: { count: 0, hitRate: 0, misses: 0 },
  recycles: { count: 0 },
};

export const EMPTY_STATUS: ContextEngineStatus = {
  enabled: true,
  degraded: false,
  error: null,
  dbPath: null,
  dbBytes: 0,
  queueDepth: 0,
  counts: { blocks: 0, facts: 0, episodes: 0, artifacts: 0, briefings: 0, recycles: 0 },
  lastIngestAt: null,
};
