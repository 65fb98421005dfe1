import { roundHalfUp } from '@halvek/shared/values';

export const ratio = (part: number, whole: number): number | null => (whole > 0 ? part / whole : null);

export const mean = (values: readonly number[]): number | null =>
  ratio(
    values.reduce((sum, value) => sum + value, 0),
    values.length,
  );

/** The value that sorting would put at `place`. Sorting 25,000 costs takes 3 ms, at each row that settles. */
const select = (values: Float64Array, place: number): number => {
  for (let [low, high] = [0, values.length - 1]; low < high;) {
    const pivot = values[place]!;
    let [left, right] = [low, high];
    while (left <= right) {
      while (values[left]! < pivot) left++;
      while (values[right]! > pivot) right--;
      if (left > right) break;
      const swapped = values[left]!;
      values[left++] = values[right]!;
      values[right--] = swapped;
    }
    if (right < place) low = left;
    if (place < left) high = right;
  }
  return values[place]!;
};

export const median = (values: readonly number[]): number | null => {
  const copy = new Float64Array(values);
  const middle = copy.length / 2;
  return copy.length === 0 ? null : (select(copy, Math.ceil(middle) - 1) + select(copy, Math.floor(middle))) / 2;
};

export const clamp = (value: number, min: number, max: number): number => Math.min(max, Math.max(min, value));

export const diff = (from: number | null, to: number | null): number | null =>
  from === null || to === null ? null : to - from;

/** The change as a share of what was before. */
export const rel = (from: number | null, to: number | null): number | null =>
  from === null || to === null ? null : ratio(to - from, from);

/** Before a comparison with a threshold: from $0.10 to $0.11 is 9.999999999999995 %. */
export const exact = (value: number): number => roundHalfUp(value, 6);

export const wholePercent = (share: number): string => `${roundHalfUp(share * 100, 0)}%`;

export const signedScore = (score: number): string => `${score >= 0 ? '+' : ''}${score.toFixed(3)}`;

/** The mean of the terms that are measured; null when none has a weight. */
export const weightedMean = <Key extends string>(
  terms: Readonly<Record<Key, number | null>>,
  weights: Readonly<Record<NoInfer<Key>, number>>,
  digits: number,
): number | null => {
  let [sum, total] = [0, 0];
  for (const [key, value] of Object.entries(terms) as [Key, number | null][]) {
    if (value === null) continue;
    sum += value * weights[key];
    total += weights[key];
  }
  return total > 0 ? roundHalfUp(sum / total, digits) : null;
};

/** Whether an execution has ended and somebody has said how. */
export const isKnown = ({ outcome }: { outcome: string | null }): boolean => outcome !== null && outcome !== 'unknown';
