import { CONTEXT_PROVENANCE_WEIGHT, type ContextProvenance } from '@halvek/shared/domain/contextEngine/knowledge';
import type { ContextHit } from '@halvek/shared/domain/contextEngine/search';
import { own, roundHalfUp } from '@halvek/shared/values';

/** What a person or the maestro has written; all else is derived. */
export const CURATED: readonly ContextProvenance[] = ['user', 'maestro', 'project_md'];

const DAY_MS = 86_400_000;

export const recencyWeight = (updatedAt: number, source: ContextProvenance, now: number): number => {
  const halfLifeDays = CURATED.includes(source) ? 180 : 30;
  return 0.5 ** (Math.max(0, now - updatedAt) / DAY_MS / halfLifeDays);
};

export const roundScore = (score: number): number => roundHalfUp(score, 4);

/** `textRank` and `overlap` go from 0 to 1. */
export const baseScore = (
  { updatedAt, source, confidence }: { updatedAt: number; source: ContextProvenance; confidence: number },
  { textRank, overlap, now }: { textRank: number; overlap: number; now: number },
): number => {
  const trust = own(CONTEXT_PROVENANCE_WEIGHT, source) ?? 0.5;
  return roundScore(
    (0.45 * textRank + 0.25 * overlap + 0.15 * recencyWeight(updatedAt, source, now) + 0.15 * trust) * confidence,
  );
};

export const overlapOf = (paths: readonly string[], direct: ReadonlySet<string>, near: ReadonlySet<string>) => {
  const touched = paths.find((path) => direct.has(path));
  if (touched) return { weight: 1, reasons: [`touches ${touched}`] };
  const neighbour = paths.find((path) => near.has(path));
  return neighbour ? { weight: 0.5, reasons: [`near ${neighbour} (file graph)`] } : { weight: 0, reasons: [] };
};

export const bestFirst = (a: Pick<ContextHit, 'id' | 'score' | 'updatedAt'>, b: typeof a): number =>
  b.score - a.score || b.updatedAt - a.updatedAt || Number(a.id > b.id) - Number(a.id < b.id);
