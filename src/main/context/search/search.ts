/** Finds candidates by text, by files and by vectors, and ranks them. It only reads. */
import { ContextHitKind, ContextQuery, type ContextSearchResult } from '@halvek/shared/domain/contextEngine/search';
import type { z } from 'zod';
import type { ContextStoreRead } from '../store/contract.ts';
import { anyOf, queryTokens, toPrefixMatchExpression, weighTerms } from './match.ts';
import { baseScore, bestFirst, overlapOf, roundScore } from './score.ts';
import { hitFrom, isOpenTo, readSubject, type Subject } from './subjects.ts';
import { tokenisePaths, tokeniseText } from './tokens.ts';

const SEARCH_BUDGET_MS = 250;
const CANDIDATES_PER_TABLE = 100;
const NEIGHBOUR_LIMIT = 24;
const VECTOR_QUERY_TOP_K = 24;
const VECTOR_BLEND_WEIGHT = 0.2;
const EXPANSION_SCORE_PENALTY = 0.85;
const EXPANSION_MAX_TERMS = 12;

export interface ContextVectorHit {
  kind: ContextHitKind;
  id: string;
  similarity: number;
}

export interface ContextVectorRuntime {
  /** In the shadow it is only measured what the vectors would change. */
  mode: 'on' | 'shadow';
  /** Never fails. */
  query(text: string, topK: number): ContextVectorHit[];
}

export interface ContextSearchQuality {
  staleDropped: number;
  scores: number[];
  empty: boolean;
  vector?: { mode: 'on' | 'shadow'; shadowReordered: boolean; shadowNewCandidates: number; blended: boolean };
}

interface Candidate {
  kind: ContextHitKind;
  id: string;
  /** 0 when no text has matched. */
  bm25: number;
  /** Set when the record was not found by the query's own words. */
  detour?: { reason: string; factor: number } | undefined;
}

type Scored = Subject & { score: number; matched: boolean };

const keyOf = ({ kind, id }: Pick<Candidate, 'kind' | 'id'>) => `${kind}:${id}`;

const matchReason = ({ searchable, tags, paths }: Subject, tokens: string[]) => {
  const text = [...searchable, ...tags, tokenisePaths(paths)].join(' ').toLowerCase();
  const found = tokens.filter((token) => text.includes(token)).slice(0, 6);
  return found.length > 0 ? `bm25 match: ${found.join(', ')}` : 'bm25 match';
};

/** The best of each card; in the place of one that only repeats the card's own record, that record. */
const oncePerCard = (sorted: Scored[]): Scored[] => {
  const byCard = Map.groupBy(sorted, (hit) => hit.card ?? keyOf(hit));
  return [...byCard.values()].map((hits) => {
    const best = hits[0]!;
    const record = best.repeatsCard && hits.find(({ kind }) => kind === 'episode');
    return record ? { ...record, score: best.score } : best;
  });
};

export const search = (
  store: ContextStoreRead,
  input: z.input<typeof ContextQuery>,
  now: number,
  vector?: ContextVectorRuntime | null,
): ContextSearchResult & { quality: ContextSearchQuality } => {
  const started = performance.now();
  const { workspaceId, missionId, text, limit, ...query } = ContextQuery.parse(input);
  const kinds = ContextHitKind.options.filter((kind) => !query.kinds?.length || query.kinds.includes(kind));
  const tokens = queryTokens(text);

  let partial = false;
  const isCut = () => (partial ||= performance.now() - started > SEARCH_BUDGET_MS);

  const candidates = new Map<string, Candidate>();
  /** Gives the candidates that are new. */
  const add = (found: Candidate[]) =>
    found.filter((candidate) => !candidates.has(keyOf(candidate)) && candidates.set(keyOf(candidate), candidate));
  const matching = (match: string, detour?: Candidate['detour']) =>
    kinds.flatMap((kind) =>
      !match || isCut()
        ? []
        : store.ftsQuery(`${kind}s`, match, workspaceId, CANDIDATES_PER_TABLE).map((row) => ({ ...row, kind, detour })),
    );

  const { telling, lesser } = weighTerms(text, (terms) => store.countTerms(terms));
  add(matching(telling));
  if (candidates.size < limit) add(matching(lesser));
  if (candidates.size === 0) {
    add(matching(toPrefixMatchExpression(text), { reason: 'prefix match (recovery pass)', factor: 1 }));
  }

  const direct = new Set(query.filePaths?.map((path) => path.trim()).filter(Boolean));
  const near = new Set<string>();
  if (direct.size > 0 && !isCut()) {
    for (const { path } of store.neighbours(workspaceId, [...direct], NEIGHBOUR_LIMIT)) near.add(path);
    const filter = { workspaceId, paths: [...direct, ...near], limit: CANDIDATES_PER_TABLE };
    const addAll = (kind: ContextHitKind, list: () => { id: string }[]) =>
      kinds.includes(kind) && !isCut() && add(list().map(({ id }) => ({ kind, id, bm25: 0 })));
    addAll('fact', () => store.findFacts(filter));
    addAll('episode', () => store.listEpisodes(filter));
  }

  const similar =
    vector && !partial ? vector.query(text, VECTOR_QUERY_TOP_K).filter(({ kind }) => kinds.includes(kind)) : [];
  const similarity = new Map(similar.map((row) => [keyOf(row), row.similarity]));
  const onlySimilar = similar.filter((row) => !candidates.has(keyOf(row)));
  if (vector?.mode === 'on') add(onlySimilar.map(({ kind, id }) => ({ kind, id, bm25: 0 })));
  const blend = (score: number, record: Pick<Candidate, 'kind' | 'id'>) =>
    Math.min(1, score + VECTOR_BLEND_WEIGHT * (similarity.get(keyOf(record)) ?? 0));

  const bestRank = Math.max(0, ...[...candidates.values()].map(({ bm25 }) => -bm25));
  let staleDropped = 0;
  let blended = false;
  const scored = ({ kind, id, bm25, detour }: Candidate): Scored[] => {
    const subject = readSubject(store, kind, id);
    if (subject?.workspaceId !== workspaceId) return [];
    if (!isOpenTo(missionId, subject)) return [];
    if (subject.stale && !query.includeStale) {
      staleDropped++;
      return [];
    }
    const overlap = overlapOf(subject.paths, direct, near);
    // A word of the expansion can match better than any of the query.
    const textRank = bestRank > 0 ? Math.min(1, -bm25 / bestRank) : 0;
    let score = baseScore(subject, { textRank, overlap: overlap.weight, now }) * (detour?.factor ?? 1);
    const reasons = [...overlap.reasons, ...subject.reasons, ...(detour ? [detour.reason] : [])];
    const cosine = vector?.mode === 'on' ? similarity.get(keyOf(subject)) : 0;
    if (cosine) {
      score = blend(score, subject);
      reasons.push(`vector: cosine ${cosine.toFixed(2)}`);
      blended = true;
    }
    return [{ ...subject, reasons, score: roundScore(score), matched: bm25 < 0 }];
  };
  const best = (kept: Scored[], found: Candidate[]) => {
    // Even out of time the first are read, which takes a millisecond: or a slow index would always find nothing.
    const more = found.flatMap((candidate, place) => (isCut() && place >= limit ? [] : scored(candidate)));
    return oncePerCard([...kept, ...more].sort(bestFirst)).slice(0, limit);
  };

  let kept = best([], [...candidates.values()]);
  if (bestRank > 0 && kept.length < limit && !partial) {
    const ofTags = new Set(kept.flatMap(({ tags }) => tags.flatMap(tokeniseText)));
    const terms = [...ofTags].filter((term) => !tokens.includes(term)).slice(0, EXPANSION_MAX_TERMS);
    const reason = `query expansion: ${terms.slice(0, 4).join(', ')}`;
    kept = best(kept, add(matching(anyOf(terms), { reason, factor: EXPANSION_SCORE_PENALTY })));
  }

  const inShadow = vector?.mode === 'shadow';
  const shadowScores = kept.map((hit) => blend(hit.score, hit));
  return {
    hits: kept.map((hit) => {
      const why = hit.matched ? [matchReason(hit, tokens), ...hit.reasons] : hit.reasons;
      return hitFrom(hit, { score: hit.score, why, maxChars: query.maxCharsPerHit });
    }),
    partial,
    tookMs: Math.round(performance.now() - started),
    quality: {
      staleDropped,
      scores: kept.map(({ score }) => score),
      empty: kept.length === 0,
      ...(vector && {
        vector: {
          mode: vector.mode,
          shadowReordered: inShadow && shadowScores.some((score, place) => score > (shadowScores[place - 1] ?? 1)),
          shadowNewCandidates: inShadow ? onlySimilar.length : 0,
          blended,
        },
      }),
    },
  };
};
