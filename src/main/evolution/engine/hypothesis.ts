/** What the model is told of a pattern, and the record that is made of its answer. */
import type { EvolutionHypothesis, SuccessMetric } from '@halvek/shared/domain/evolution/candidate';
import { type EvolutionMetricKey, METRIC_HIGHER_IS_BETTER } from '@halvek/shared/domain/evolution/execution';
import type { EvolutionContext } from '../contract.ts';
import type { FailurePattern } from '../judgement/patterns.ts';

const MAX_EVIDENCE = 10;
const MAX_LESSONS = 10;

const MEASURED_BY: Record<FailurePattern['kind'] | 'qa_rejected', EvolutionMetricKey[]> = {
  qa_rework: ['qaFailures', 'reworkRate', 'qualityScore'],
  security: ['securityIssues'],
  recovery: ['recoveryCount'],
  cost_outlier: ['avgUsd', 'successRate'],
  human_correction: ['humanInterventionRate'],
  qa_rejected: ['qaFailures', 'qualityScore', 'failureRate'],
  failure_category: ['failureRate', 'successRate'],
};

/** The metrics that go with the pattern, then the model's own; each once. */
export const successMetricsOf = ({ kind, category }: FailurePattern, proposed: SuccessMetric[]): SuccessMetric[] => {
  const usual = MEASURED_BY[category === 'qa_rejected' ? category : kind].map((metric): SuccessMetric => ({
    metric,
    direction: METRIC_HIGHER_IS_BETTER[metric] ? 'increase' : 'decrease',
    target: null,
  }));
  return [...usual, ...proposed].filter((one, at, all) => all.findIndex(({ metric }) => metric === one.metric) === at);
};

export const citationsOf = ({ repo }: EvolutionContext, pattern: FailurePattern): EvolutionHypothesis['evidence'] =>
  pattern.executionIds.map((id) => ({ kind: 'execution', id, note: repo.figures.get(id)?.failureCategory ?? null }));

export const evidenceOf = ({ repo, taskOf }: EvolutionContext, pattern: FailurePattern): object[] =>
  pattern.executionIds
    .slice(-MAX_EVIDENCE)
    .flatMap((id) => repo.getExecution(id) ?? [])
    .map(({ id, outcome, failureCategory, qaFailed, securityFailed, rework, usd, durationMs, cardId }) => ({
      executionId: id,
      outcome,
      failureCategory,
      qaFailed,
      securityFailed,
      rework,
      usd,
      durationMs,
      task: cardId ? taskOf(cardId) : null,
    }));

/** Oldest first. Whoever turns an idea down says why, but not what: without the idea, the model would propose it again. */
export const lessonsOf = ({ repo }: EvolutionContext, agentId: string) =>
  repo
    .listMemories(agentId)
    .slice(-MAX_LESSONS)
    .map(({ result, lesson, candidateId }) => {
      const candidate = result !== 'promoted' && candidateId ? repo.getCandidate(candidateId) : null;
      const idea = candidate && repo.getHypothesis(candidate.hypothesisId)?.hypothesis;
      return { result, lesson: idea ? `${lesson} (the idea was: ${idea})` : lesson };
    });
