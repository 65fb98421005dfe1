/** The gates: what must be measured before a further way of retrieving is worth having. Only the first decides anything. */
import type { ContextEngineGate, ContextEngineQualityCounters } from '@halvek/shared/ipc/records';
import { emptyHistogram, percentileFromHistogram, retrievalMissRate, sum } from '../figures.ts';
import type { ContextRetrievalRollup } from '../store/contract.ts';

const G1_MISS_RATE_THRESHOLD = 0.15;
const G1_MIN_MISSIONS = 20;
const G1_MIN_CALLS = 200;
const G1_PARAPHRASE_SCORE_P50_MIN = 0.35;
const G1_THRESHOLD_TEXT =
  'missRate > 0.15 over >= 20 missions and >= 200 warm-corpus calls, paraphrase discriminator (scoreP50 >= 0.35, staleness not dominant)';

const THRESHOLDS: Record<ContextEngineGate['id'], string> = {
  G1: G1_THRESHOLD_TEXT,
  G2: 'underfilled/total >= 0.20 over >= 20 missions, plus >= 0.5 accepted facts/card in the P2-C shadow run at <= $0.05/mission',
  G3: 'collision.missed / collision.checked > 0.10 over >= 20 missions',
  G4: '>= 5 recorded mis-sequenced recycle compositions',
  G5: 'a Windows/macOS packaging target enters the release plan',
};

export const gate = (
  id: ContextEngineGate['id'],
  state: ContextEngineGate['state'],
  reading: string,
): ContextEngineGate => ({ id, state, reading, threshold: THRESHOLDS[id] });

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
  const shut = (reading: string) => gate('G1', 'shut', reading);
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
    ? gate('G1', 'open', `${over}, scoreP50 ${p50} on returned hits — recall-of-paraphrase signature`)
    : shut(
        `${over}, but scoreP50 ${p50} is weak and staleness is not dominant — inconclusive; the gate opens on evidence, not ambiguity`,
      );
};

export const unmeasuredGates = (rows: readonly ContextRetrievalRollup[], recycles: number): ContextEngineGate[] => {
  const { total, underfilled } = summariseWarm(rows);
  const g2 = total
    ? `underfilled/total ${(underfilled / total).toFixed(2)} over ${total} warm calls; P2-C shadow-run evidence not measured yet`
    : 'no warm-corpus retrieval calls recorded yet; P2-C shadow-run evidence not measured';
  return [
    gate('G2', 'unknown', g2),
    gate('G3', 'unknown', 'collision.checked / collision.missed counters do not exist yet (card P2-E.1 not landed)'),
    gate('G4', 'unknown', `${recycles} recycles recorded; mis-sequenced compositions are not tracked yet`),
    gate('G5', 'unknown', 'product/calendar gate: no Windows/macOS packaging target in the release plan'),
  ];
};
