/** Facts as agents write and read them. */
import type { ContextEpisode } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextFileNotes } from '@halvek/shared/domain/contextEngine/search';
import { cutText } from '@halvek/shared/values';
import type { ContextLiveContext } from '../state/contextFeed/live.ts';
import type { FactAssertion } from './contract.ts';
import { clamp01 } from './figures.ts';
import { newFact } from './records.ts';
import { CURATED, recencyWeight, roundScore } from './search/score.ts';
import { hitFromFact, stalePaths } from './search/subjects.ts';
import { type ContextStoreRead, GONE } from './store/contract.ts';
import type { SqliteContextStore } from './store/sqliteStore.ts';
import { struckOutOf } from './struckOut.ts';

/** What a person has struck out stays so until it is said in other words. */
const isStruckOut = (store: SqliteContextStore, { workspaceId, kind, subject, statement }: FactAssertion) => {
  const [latest] = store.factsSaying(workspaceId, kind, statement).filter((fact) => fact.subject === subject);
  return latest !== undefined && latest.invalidAt !== null && latest.supersededBy === null;
};

/** An executor's word never replaces the maestro's or the person's: it stands beside it, and counts half at most. */
export const assertFact = (
  store: SqliteContextStore,
  { files, supersedes, place: _place, ...given }: FactAssertion,
  versions: ReadonlyMap<string, string | null>,
  now: number,
) => {
  const { workspaceId, missionId, kind, subject } = given;
  const target = supersedes ? store.getFact(supersedes) : store.findActiveFact(workspaceId, kind, subject);
  if (supersedes && !target) throw new Error(`NOT_FOUND: supersedes fact ${supersedes} does not exist`);
  if (isStruckOut(store, { ...given, files })) {
    throw new Error(
      'STRUCK_OUT: a person has marked just this statement as wrong. If you know better, ask them first.',
    );
  }
  const old = target?.invalidAt === null ? target : null;
  const isOutranked = old && CURATED.includes(old.source) && !CURATED.includes(given.source);

  const fact = store.insertFact(
    newFact({
      ...given,
      confidence: Math.min(clamp01(given.confidence), isOutranked ? Math.max(0.05, old.confidence / 2) : 1),
      validFrom: now,
      pinned: Boolean(old?.pinned && !isOutranked),
      files: files.map((path) => ({ path, blobHash: versions.get(path) ?? null })),
    }),
  );
  const superseded = old && !isOutranked ? old.id : null;
  if (superseded) store.supersedeFact(superseded, fact.id, now);
  const detail = `fact_assert:${kind}:${cutText(subject, 120)}`;
  store.logEvent({ at: now, kind: 'ingest', workspaceId, missionId, detail, hits: null });
  return { fact, superseded };
};

export const liveEditorsOf = (path: string, live: ContextLiveContext | null): ContextFileNotes['liveEditors'] =>
  (live?.livePanes ?? [])
    .filter(({ filesTouched }) => filesTouched.includes(path))
    .map(({ paneId, cardIds }) => ({ paneId, cardIds }));

export const episodeNote = ({ cardId, title, outcome, finishedAt }: ContextEpisode, whileOpen: number) => ({
  cardId,
  title,
  outcome,
  at: finishedAt ?? whileOpen,
});

export const notesOnFile = (
  store: ContextStoreRead,
  { workspaceId, missionId, path }: { workspaceId: string; missionId: string | null; path: string },
  live: ContextLiveContext | null,
  now: number,
): ContextFileNotes => {
  const paths = [path];
  const facts = store.findFacts({ workspaceId, missionId, paths, pinnedFirst: true, limit: 20 }).map((fact) =>
    hitFromFact(fact, {
      score: roundScore(recencyWeight(fact.updatedAt, fact.source, now) * fact.confidence),
      why: [`references ${path}`, `${fact.kind} from ${fact.source}`],
      maxChars: 600,
    }),
  );
  const inGraph = store.fileHashes(workspaceId, paths);
  return {
    path,
    exists: inGraph.has(path) && inGraph.get(path) !== GONE,
    stale: facts.some(({ stale }) => stale),
    facts,
    episodes: store.listEpisodes({ workspaceId, paths, limit: 10 }).map((one) => episodeNote(one, one.updatedAt)),
    neighbours: store.neighbours(workspaceId, paths, 10),
    liveEditors: liveEditorsOf(path, live),
  };
};

/** The memory that a maestro starts with, and which of it to doubt. */
export const bootMemory = (store: ContextStoreRead, workspaceId: string, summary: string): string => {
  const wrong = struckOutOf(store, workspaceId, summary).map(({ subject, statement }) => `- ${subject}: ${statement}`);
  const doubtful = store
    .findFacts({ workspaceId, pinnedFirst: true, limit: 200 })
    .filter((fact) => fact.missionId === null && stalePaths(fact).length > 0)
    .slice(0, 12)
    .map((fact) => `- ${fact.subject}: ${fact.statement} (changed since: ${stalePaths(fact).join(', ')})`);
  return [
    summary,
    wrong.length > 0 &&
      `[MARKED AS WRONG] The user has struck out these remembered facts — do not rely on them, although the memory still lists them:
${wrong.join('\n')}`,
    doubtful.length > 0 &&
      `[MEMORY NEEDS VERIFICATION] These remembered facts reference files that changed since they were recorded — re-verify before relying on them:
${doubtful.join('\n')}`,
  ]
    .filter((part) => part !== false)
    .join('\n\n');
};
