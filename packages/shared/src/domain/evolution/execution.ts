import { z } from 'zod';
import { count, epochMs, text } from '../../schema.ts';
import { AdapterId, Effort } from '../adapter.ts';

export const ExecutionOutcome = z.enum(['success', 'failure', 'partial', 'unknown']);
export type ExecutionOutcome = z.infer<typeof ExecutionOutcome>;

/** A worker works cards; a gate judges the cards of others. */
export const ExecutionRole = z.enum(['worker', 'gate']);
export type ExecutionRole = z.infer<typeof ExecutionRole>;

export const ExecutionFailureCategory = z.enum([
  'qa_rejected',
  'security_rejected',
  'reported_failed',
  'reported_blocked',
  'mission_aborted',
  'budget_exceeded',
  'pane_error',
  'abandoned', // nothing delivered and nothing reported
]);
export type ExecutionFailureCategory = z.infer<typeof ExecutionFailureCategory>;

export const ExecutionTokens = z.object({
  input: count(),
  output: count(),
  cacheRead: count(),
  cacheWrite: count(),
});
export type ExecutionTokens = z.infer<typeof ExecutionTokens>;

export const ExecutionFeedback = z.object({
  rating: z.enum(['up', 'down']),
  comment: text(2000).nullable(),
  at: epochMs(),
});
export type ExecutionFeedback = z.infer<typeof ExecutionFeedback>;

/** One piece of work that a tracked agent did in a pane: a card worked or judged, or work without a card. */
export const AgentExecution = z.object({
  id: z.string(),
  agentId: z.string(),
  versionId: z.string(), // the active version when the work began
  workspaceId: z.string(),
  missionId: z.string().nullable(),
  paneId: z.string(),
  cardId: z.string().nullable(),
  role: ExecutionRole,
  adapter: AdapterId, // these three as the pane really ran, not as the agent is defined
  model: z.string(),
  effort: Effort,
  startedAt: epochMs(),
  endedAt: epochMs().nullable(),
  outcome: ExecutionOutcome.nullable(), // null: open, perhaps only waiting for a verdict
  failureCategory: ExecutionFailureCategory.nullable(),
  deliveries: count(),
  qaPassed: count(), // verdicts that a worker's card received, or that a gate gave
  qaFailed: count(),
  securityPassed: count(),
  securityFailed: count(),
  rework: count(),
  retries: count(), // deliveries beyond the first
  recoveries: count(),
  reports: z.object({ done: count(), failed: count(), blocked: count(), progress: count() }),
  agentCorrections: count(), // messages into the pane after the first one, which is its instruction
  humanCorrections: count(),
  durationMs: count().nullable(),
  tokens: ExecutionTokens,
  usd: z.number().min(0),
  credits: z.number().min(0).nullable(),
  turns: count(),
  requests: count(),
  skillsConfigured: z.array(z.string()),
  skillsUsed: z.array(z.string()).nullable(), // null: can't be observed; empty: none used
  feedback: ExecutionFeedback.nullable(),
  updatedAt: epochMs(),
});
export type AgentExecution = z.infer<typeof AgentExecution>;

const rate = () => z.number().min(0).max(1).nullable();
const average = () => z.number().min(0).nullable();

/** What a set of closed executions, or one side of a benchmark, measured; null is not measured. */
export const EvolutionMetric = z.object({
  sampleSize: count(), // outcomes other than "unknown"
  unknownCount: count(),
  successRate: rate(),
  failureRate: rate(),
  qualityScore: rate(), // deliveries that QA accepted at the first pass
  regressionRate: rate(),
  completionRate: rate(),
  humanInterventionRate: rate(),
  reworkRate: rate(),
  avgDurationMs: average(),
  avgTokens: average(),
  avgUsd: average(),
  securityIssues: count(),
  qaFailures: count(),
  recoveryCount: count(),
});
export type EvolutionMetric = z.infer<typeof EvolutionMetric>;

/** The measures that a comparison can name. */
export const EvolutionMetricKey = z.enum([
  'successRate',
  'failureRate',
  'qualityScore',
  'regressionRate',
  'completionRate',
  'humanInterventionRate',
  'reworkRate',
  'avgDurationMs',
  'avgTokens',
  'avgUsd',
  'securityIssues',
  'qaFailures',
  'recoveryCount',
]);
export type EvolutionMetricKey = z.infer<typeof EvolutionMetricKey>;

export const METRIC_HIGHER_IS_BETTER: Readonly<Record<EvolutionMetricKey, boolean>> = {
  successRate: true,
  failureRate: false,
  qualityScore: true,
  regressionRate: false,
  completionRate: true,
  humanInterventionRate: false,
  reworkRate: false,
  avgDurationMs: false,
  avgTokens: false,
  avgUsd: false,
  securityIssues: false,
  qaFailures: false,
  recoveryCount: false,
};

const score = () => z.number().min(0).max(100).nullable();

/** The fitness of a version; null is not measured. */
export const FitnessScore = z.object({
  total: score(),
  reliability: score(),
  quality: score(),
  efficiency: score(),
  security: score(),
  autonomy: score(),
});
export type FitnessScore = z.infer<typeof FitnessScore>;

/** A weight is relative to the others; 0 leaves its term out. */
export const weight = () => z.number().min(0).max(1);

/** How much each partial score counts in the total. */
export const FitnessWeights = z.object({
  reliability: weight().default(0.3),
  quality: weight().default(0.25),
  efficiency: weight().default(0.2),
  security: weight().default(0.15),
  autonomy: weight().default(0.1),
});
export type FitnessWeights = z.infer<typeof FitnessWeights>;

/** A stored evaluation of one version over a time window. */
export const AgentEvaluation = z.object({
  id: z.string(),
  agentId: z.string(),
  versionId: z.string(),
  windowStart: epochMs(),
  windowEnd: epochMs(),
  metrics: EvolutionMetric,
  fitness: FitnessScore,
  sufficient: z.boolean(), // enough executions to be trusted
  createdAt: epochMs(),
});
export type AgentEvaluation = z.infer<typeof AgentEvaluation>;

/** One metric before and after. */
export const MetricDelta = z.object({
  metric: EvolutionMetricKey,
  before: z.number().nullable(),
  after: z.number().nullable(),
  delta: z.number().nullable(),
  deltaPct: z.number().nullable(), // null also when `before` is 0
  direction: z.enum(['gain', 'regression', 'neutral', 'unknown']),
});
export type MetricDelta = z.infer<typeof MetricDelta>;
