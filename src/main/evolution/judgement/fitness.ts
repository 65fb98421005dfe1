/** What the executions of a version add up to. */
import {
  type EvolutionMetric,
  EvolutionMetricKey,
  type FitnessScore,
  METRIC_HIGHER_IS_BETTER,
  type MetricDelta,
} from '@halvek/shared/domain/evolution/execution';
import type { AgentVersion } from '@halvek/shared/domain/evolution/genome';
import type { EvolutionSettings } from '@halvek/shared/domain/evolution/settings';
import { roundHalfUp } from '@halvek/shared/values';
import type { Figure } from '../store/figures.ts';
import { clamp, exact, mean, ratio, weightedMean } from './numbers.ts';

export interface VersionStats {
  version: AgentVersion;
  /** Oldest first. */
  rows: readonly Figure[];
  metrics: EvolutionMetric;
  fitness: FitnessScore;
}

/** In one pass: there may be tens of thousands. `secureRate` is null when no worker has a known outcome. */
export const aggregateExecutions = (rows: readonly Figure[]) => {
  const closed = { all: 0, recoveries: 0, timed: 0, durationMs: 0, withUsage: 0, tokens: 0, usd: 0 };
  const known = { all: 0, succeeded: 0, failed: 0, corrected: 0 };
  const workers = { all: 0, reworked: 0, insecure: 0, securityIssues: 0, qaFailures: 0, delivered: 0, firstPass: 0 };
  for (const row of rows) {
    if (row.outcome === null) continue;
    closed.all++;
    closed.recoveries += row.recoveries;
    if (row.durationMs !== null) closed.timed++;
    closed.durationMs += row.durationMs ?? 0;
    if (row.usd > 0 || row.totalTokens > 0) closed.withUsage++;
    closed.tokens += row.totalTokens;
    closed.usd += row.usd;

    if (row.outcome === 'unknown') continue;
    known.all++;
    if (row.outcome === 'success') known.succeeded++;
    if (row.outcome === 'failure') known.failed++;
    if (row.humanCorrections > 0) known.corrected++;

    if (row.role !== 'worker') continue;
    workers.all++;
    if (row.rework > 0) workers.reworked++;
    if (row.securityFailed > 0) workers.insecure++;
    workers.securityIssues += row.securityFailed;
    workers.qaFailures += row.qaFailed;
    if (row.deliveries === 0) continue;
    workers.delivered++;
    if (row.qaFailed + row.securityFailed === 0 && row.outcome !== 'failure') workers.firstPass++;
  }
  const metrics: EvolutionMetric = {
    sampleSize: known.all,
    unknownCount: closed.all - known.all,
    successRate: ratio(known.succeeded, known.all),
    failureRate: ratio(known.failed, known.all),
    qualityScore: ratio(workers.firstPass, workers.delivered),
    regressionRate: null, // only a benchmark measures it
    completionRate: ratio(known.all - known.failed, known.all),
    humanInterventionRate: ratio(known.corrected, known.all),
    reworkRate: ratio(workers.reworked, workers.all),
    avgDurationMs: ratio(closed.durationMs, closed.timed),
    avgTokens: ratio(closed.tokens, closed.withUsage),
    avgUsd: ratio(closed.usd, closed.withUsage),
    securityIssues: workers.securityIssues,
    qaFailures: workers.qaFailures,
    recoveryCount: closed.recoveries,
  };
  return { metrics, secureRate: ratio(workers.all - workers.insecure, workers.all) };
};

const pct = (rate: number | null) => (rate === null ? null : roundHalfUp(clamp(rate, 0, 1) * 100, 1));

/** A version that costs `referenceUsd` or less is fully efficient; one that costs twice as much, not at all. */
export const fitnessOf = (
  { metrics, secureRate }: ReturnType<typeof aggregateExecutions>,
  { minExecutions, scoreWeights }: EvolutionSettings,
  referenceUsd: number | null,
): FitnessScore => {
  if (metrics.sampleSize < minExecutions) {
    return { total: null, reliability: null, quality: null, efficiency: null, security: null, autonomy: null };
  }
  const { completionRate, qualityScore, successRate, avgUsd, humanInterventionRate } = metrics;
  const parts = {
    reliability: pct(completionRate),
    quality: pct(qualityScore ?? (secureRate === null ? null : successRate)),
    efficiency: pct(referenceUsd && avgUsd !== null ? 2 - avgUsd / referenceUsd : null),
    security: pct(secureRate),
    autonomy: pct(humanInterventionRate === null ? null : 1 - humanInterventionRate),
  };
  return { total: weightedMean(parts, scoreWeights, 1), ...parts };
};

/** The figures of all versions of one agent, by id: what each costs is judged against the others. */
export const statsOfVersions = (
  versions: readonly AgentVersion[],
  rowsOf: (versionId: string) => readonly Figure[],
  settings: EvolutionSettings,
): Map<string, VersionStats> => {
  const all = versions.map((version) => ({ version, sums: aggregateExecutions(rowsOf(version.id)) }));
  const costs = all.flatMap(({ sums: { metrics } }) =>
    metrics.sampleSize >= settings.minExecutions ? (metrics.avgUsd ?? []) : [],
  );
  const referenceUsd = costs.length >= 2 ? mean(costs) : null;
  return new Map(
    all.map(({ version, sums }) => [
      version.id,
      { version, rows: rowsOf(version.id), metrics: sums.metrics, fitness: fitnessOf(sums, settings, referenceUsd) },
    ]),
  );
};

const COUNT_METRICS: readonly EvolutionMetricKey[] = ['securityIssues', 'qaFailures', 'recoveryCount'];

export const metricDeltas = (from: EvolutionMetric, to: EvolutionMetric): MetricDelta[] =>
  EvolutionMetricKey.options.map((metric) => {
    const measure = (side: EvolutionMetric) =>
      !side.sampleSize && COUNT_METRICS.includes(metric) ? null : side[metric];
    const [before, after] = [measure(from), measure(to)];
    if (before === null || after === null || !from.sampleSize || !to.sampleSize) {
      return { metric, before, after, delta: null, deltaPct: null, direction: 'unknown' };
    }
    const delta = after - before;
    const deltaPct = ratio(delta * 100, Math.abs(before));
    const isNeutral = deltaPct === null ? delta === 0 : exact(Math.abs(deltaPct)) < 1;
    const isBetter = METRIC_HIGHER_IS_BETTER[metric] === delta > 0;
    const direction = isNeutral ? 'neutral' : isBetter ? 'gain' : 'regression';
    return { metric, before, after, delta, deltaPct, direction };
  });
