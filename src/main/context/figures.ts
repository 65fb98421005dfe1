/** The arithmetic of the engine's statistics. null stands for "nothing to count". */

export const SCORE_HISTOGRAM_BUCKETS = 10;

export const sum = (values: readonly number[]): number => values.reduce((total, value) => total + value, 0);

export const mean = (values: readonly number[]): number | null => (values.length ? sum(values) / values.length : null);

export const share = (part: number, whole: number): number => (whole ? part / whole : 0);

const ascending = (values: readonly number[]) => values.toSorted((a, b) => a - b);

export const median = (values: readonly number[]): number | null =>
  mean(ascending(values).slice(Math.floor((values.length - 1) / 2), Math.floor(values.length / 2) + 1));

export const p90 = (values: readonly number[]): number | null =>
  ascending(values)[Math.ceil(0.9 * values.length) - 1] ?? null;

export const clamp01 = (value: number): number => Math.min(1, Math.max(0, value));

export const emptyHistogram = (): number[] => Array.from({ length: SCORE_HISTOGRAM_BUCKETS }, () => 0);

export const scoreBucketIndex = (score: number): number =>
  Math.min(SCORE_HISTOGRAM_BUCKETS - 1, Math.floor(clamp01(score) * SCORE_HISTOGRAM_BUCKETS));

export const withScores = (histogram: readonly number[], scores: readonly number[]): number[] =>
  histogram.map((count, bucket) => count + scores.filter((score) => scoreBucketIndex(score) === bucket).length);

/** The middle of the bucket in which the share `p` of all counts is reached. */
export const percentileFromHistogram = (histogram: readonly number[], p: number): number | null => {
  const total = sum(histogram);
  if (total === 0) return null;
  let reached = 0;
  const bucket = histogram.findIndex((count) => (reached += count) >= p * total);
  return ((bucket === -1 ? histogram.length - 1 : bucket) + 0.5) / histogram.length;
};

export const retrievalMissRate = (calls: { total: number; empty: number; underfilled: number }): number | null =>
  calls.total ? (calls.empty + calls.underfilled) / calls.total : null;
