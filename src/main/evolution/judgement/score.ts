import type { EvolutionMetric } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionScoreWeights } from '@halvek/shared/domain/evolution/settings';
import { clamp, diff, ratio, rel, weightedMean } from './numbers.ts';

export const perRun = (metric: EvolutionMetric, count: 'securityIssues' | 'qaFailures'): number | null =>
  ratio(metric[count], metric.sampleSize);

/** The gain from a figure that should fall. */
const saving = (rise: number | null) => (rise === null ? null : 0 - clamp(rise, -1, 1));

/** How much better the candidate is, from about -1 to 1. Cost and speed alone make no score. */
export const evolutionScore = (
  baseline: EvolutionMetric,
  candidate: EvolutionMetric,
  weights: EvolutionScoreWeights,
) => {
  const components = {
    quality: diff(baseline.qualityScore, candidate.qualityScore),
    success: diff(baseline.successRate, candidate.successRate),
    reliability: diff(baseline.completionRate, candidate.completionRate),
    security: saving(diff(perRun(baseline, 'securityIssues'), perRun(candidate, 'securityIssues'))),
    cost: saving(rel(baseline.avgUsd, candidate.avgUsd)),
    latency: saving(rel(baseline.avgDurationMs, candidate.avgDurationMs)),
    regression: saving(candidate.regressionRate),
  };
  const isMeasured = (components.quality ?? components.security ?? components.regression) !== null;
  return { score: isMeasured ? weightedMean(components, weights, 4) : null, components };
};
