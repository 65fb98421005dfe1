/** The gate: what must be measured before a further way of retrieving takes part. */
import type { ContextEngineGate, ContextEngineQualityCounters } from '@halvek/shared/ipc/records';
import { emptyHistogram, percentileFromHistogram, retrievalMissRate, sum } from '../figures.ts';
import type { ContextRetrievalRollup } from '../store/contract.ts';

const G1_MISS_RATE_THRESHOLD = 0.15;
const G1_MIN_MISSIONS = 20;
const G1_MIN_CALLS = 200;
const G1_PARAPHRASE_SCORE_P50_MIN = 0.35;
const G1_THRESHOLD_TEXT =
  'missRate > 0.15 over >= 20 missions and >= 200 warm-corpus calls, paraphrase discriminator (scoreP50 >= 0.35, staleness not dominant)';

export const gate = (state: ContextEngineGate['state'], reading: string): ContextEngineGate => ({
  id: 'G1',
  state,
  reading,
  threshold: G1_THRESHOLD_TEXT,
});

export const summarise = (rows: readonly ContextRetrievalRollup[]): ContextEngineQualityCounters => {
  const all = (counter: 'total' | 'empty' | 'staleDropped') => sum(rows.map((row) => row[counter]));
  // A search that found fewer than it may give has missed nothing, though older versions have counted it so.
  const underfilled = sum(rows.map((row) => (row.source === 'search' ? 0 : row.underfilled)));
  const calls = { total: all('total'), empty: all('empty'), underfilled };
  const histogram = emptyHistogram().map((_none, bucket) => sum(rows.map((row) => row.scoreHistogram[bucket] ?? 0)));
  return {
    ...calls,
    staleDropped: all('staleDropped'),
    scoreP50: percentileFromHistogram(histogram, 0.5),
    scoreP90: percentileFromHistogram(histogram, 0.9),
    missRate: retrievalMissRate(calls),
  };
};

/** A young project misses because it knows little, which says nothing about retrieval. */
const summariseWarm = (rows: readonly ContextRetrievalRollup[]) =>
  summarise(rows.filter(({ corpusBucket }) => corpusBucket === 'warm'));

/** Whether vectors may take part in the ranking. `missions` counts those of all workspaces. */
export const evaluateG1 = (rows: readonly ContextRetrievalRollup[], missions: number): ContextEngineGate => {
  const { total, empty, underfilled, staleDropped, missRate, scoreP50 } = summariseWarm(rows);
  const shut = (reading: string) => gate('shut', reading);
  if (missRate === null || total < G1_MIN_CALLS || missions < G1_MIN_MISSIONS) {
    const soFar = missRate === null ? '' : `; missRate so far ${missRate.toFixed(2)}`;
    return shut(
      `shut by absence of evidence: ${total} warm calls (need >= ${G1_MIN_CALLS}), ${missions} missions (need >= ${G1_MIN_MISSIONS})${soFar}`,
    );
  }
  const over = `missRate ${missRate.toFixed(2)} over ${missions} missions / ${total} warm calls`;
  if (missRate <= G1_MISS_RATE_THRESHOLD) return shut(`${over} — under threshold`);
  if (empty > underfilled && staleDropped >= empty) {
    return shut(
      `${over}, but empty (${empty}) dominates and staleDropped (${staleDropped}) is large — staleness, not recall; fix belongs in gitFacts/supersession`,
    );
  }
  const p50 = scoreP50?.toFixed(2) ?? 'n/a';
  return (scoreP50 ?? 0) >= G1_PARAPHRASE_SCORE_P50_MIN
    ? gate('open', `${over}, scoreP50 ${p50} on returned hits — recall-of-paraphrase signature`)
    : shut(
        `${over}, but scoreP50 ${p50} is weak and staleness is not dominant — inconclusive; the gate opens on evidence, not ambiguity`,
      );
};
