import { z } from 'zod';
import { count, epochMs } from '../../schema.ts';
import { EvolutionMetric, EvolutionMetricKey } from './execution.ts';
import { ApprovalCategory, EvolutionVersionStatus, GenomeChange } from './genome.ts';

/** Points to what a hypothesis, benchmark case or insight rests on. */
export const EvidenceRef = z.object({
  kind: z.enum(['execution', 'event', 'card', 'mission', 'evaluation']),
  id: z.string(),
  note: z.string().nullable().default(null),
});
export type EvidenceRef = z.infer<typeof EvidenceRef>;

/** How a hypothesis expects to be proved right. */
export const SuccessMetric = z.object({
  metric: EvolutionMetricKey,
  direction: z.enum(['increase', 'decrease']),
  target: z.number().nullable(), // null: any meaningful move
});
export type SuccessMetric = z.infer<typeof SuccessMetric>;

/** A problem in an agent's evidence, with the changes that should mend it. */
export const EvolutionHypothesis = z.object({
  id: z.string(),
  agentId: z.string(),
  baseVersionId: z.string(),
  problem: z.string(),
  evidence: z.array(EvidenceRef),
  hypothesis: z.string(),
  proposedChange: z.array(GenomeChange),
  expectedImpact: z.string(),
  risks: z.array(z.string()),
  successMetrics: z.array(SuccessMetric),
  author: z.enum(['engine', 'user']),
  createdAt: epochMs(),
});
export type EvolutionHypothesis = z.infer<typeof EvolutionHypothesis>;

/** One attempt to improve an agent. */
export const EvolutionCandidate = z.object({
  id: z.string(),
  agentId: z.string(),
  hypothesisId: z.string(),
  parentVersionId: z.string(),
  versionId: z.string(), // its own version; both move through the statuses together
  status: EvolutionVersionStatus,
  requiredApprovals: z.array(ApprovalCategory),
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type EvolutionCandidate = z.infer<typeof EvolutionCandidate>;

/** Where the cases of a benchmark come from. */
export const BenchmarkCaseSet = z.enum([
  'regression', // work that succeeded
  'failure', // the pattern to mend
  'edge', // unusually costly, slow or retried work
  'security', // work that the security gate failed
]);
export type BenchmarkCaseSet = z.infer<typeof BenchmarkCaseSet>;

/** "error": the run ended without a judgement. */
export const BenchmarkCaseResult = z.enum(['pass', 'fail', 'error']);
export type BenchmarkCaseResult = z.infer<typeof BenchmarkCaseResult>;

export const BenchmarkCase = z.object({
  id: z.string(),
  set: BenchmarkCaseSet,
  title: z.string(),
  source: EvidenceRef.nullable(),
  baseline: BenchmarkCaseResult.nullable(), // null: not run
  candidate: BenchmarkCaseResult.nullable(),
});
export type BenchmarkCase = z.infer<typeof BenchmarkCase>;

/** What speaks against promoting a candidate. */
export const EvolutionGuardFlag = z.enum([
  'critical_regression',
  'quality_loss',
  'cost_explosion',
  'reward_hacking', // more success, but more QA failures, rework or corrections as well
  'cost_increase',
  'sensitive_change',
  'not_significant',
  'insufficient_benchmark',
]);
export type EvolutionGuardFlag = z.infer<typeof EvolutionGuardFlag>;

/** The judgement on a finished benchmark. */
export const EvolutionAssessment = z.object({
  score: z.number().nullable(), // null: nothing comparable was measured
  significant: z.boolean(),
  verdict: z.enum(['promote', 'needs_approval', 'reject']),
  flags: z.array(EvolutionGuardFlag),
  reasons: z.array(z.string()), // a sentence for each flag, in the same order
  components: z.record(z.string(), z.number().nullable()), // the terms of the score, before weighting
  coverage: z
    .object({ cases: count(), compared: count(), baselineErrored: count(), candidateErrored: count() })
    .optional(),
});
export type EvolutionAssessment = z.infer<typeof EvolutionAssessment>;

const BLOCKING_FLAGS: readonly EvolutionGuardFlag[] = ['critical_regression', 'quality_loss'];

/** Nobody may approve or promote a candidate that was judged so, not even the user. */
export const isBlocking = (assessment: Pick<EvolutionAssessment, 'flags'> | null | undefined): boolean =>
  assessment?.flags.some((flag) => BLOCKING_FLAGS.includes(flag)) ?? false;

/** Cases from the agent's history, run on the current version and on the candidate. */
export const EvolutionBenchmark = z.object({
  id: z.string(),
  candidateId: z.string(),
  baselineVersionId: z.string(),
  candidateVersionId: z.string(),
  status: z.enum(['pending', 'running', 'passed', 'failed', 'error']),
  cases: z.array(BenchmarkCase),
  baselineMetrics: EvolutionMetric.nullable(),
  candidateMetrics: EvolutionMetric.nullable(),
  startedAt: epochMs().nullable(),
  finishedAt: epochMs().nullable(),
  budgetUsd: z.number().min(0).nullable().optional(),
  spentUsd: z.number().min(0).optional(),
  assessment: EvolutionAssessment.nullable().optional(),
});
export type EvolutionBenchmark = z.infer<typeof EvolutionBenchmark>;

/** "engine" also when the maestro acts through its tools; "system" is the app itself. */
export const EvolutionActor = z.enum(['user', 'engine', 'system']);
export type EvolutionActor = z.infer<typeof EvolutionActor>;

/** Appended, never changed. */
export const EvolutionDecision = z.object({
  id: z.string(),
  candidateId: z.string().nullable(), // null: the version rolled back from came from no candidate
  agentId: z.string(),
  verdict: z.enum(['approve', 'reject', 'promote', 'rollback']),
  actor: EvolutionActor,
  reason: z.string().nullable(),
  at: epochMs(),
});
export type EvolutionDecision = z.infer<typeof EvolutionDecision>;

export const EvolutionEventKind = z.enum([
  'baseline_seeded',
  'catalog_updated',
  'analysis_requested',
  'hypothesis_created',
  'candidate_created',
  'status_changed',
  'benchmark_started',
  'benchmark_finished',
  'approved',
  'rejected',
  'promoted',
  'rolled_back',
  'paused',
  'resumed',
  'settings_changed',
  'feedback_recorded',
  'analysis_finished',
  'opportunity_detected', // a pattern recurs, and the settings say to observe only
  'squad_suggestion', // a handoff between agents is slow; never applied by itself
]);
export type EvolutionEventKind = z.infer<typeof EvolutionEventKind>;

/** One entry of the timeline, appended and never changed. */
export const EvolutionEvent = z.object({
  id: z.string(),
  agentId: z.string().nullable(), // null: about the settings
  versionId: z.string().nullable(),
  candidateId: z.string().nullable(),
  kind: EvolutionEventKind,
  actor: EvolutionActor,
  message: z.string(),
  data: z.record(z.string(), z.unknown()).default({}),
  at: epochMs(),
});
export type EvolutionEvent = z.infer<typeof EvolutionEvent>;

/** The lesson kept when a candidate ends or an agent is rolled back. */
export const EvolutionMemory = z.object({
  id: z.string(),
  agentId: z.string(),
  candidateId: z.string().nullable(),
  fromVersionId: z.string(),
  toVersionId: z.string(),
  problem: z.string(),
  solution: z.string(),
  result: z.enum(['promoted', 'rejected', 'rolled_back']),
  lesson: z.string(),
  at: epochMs(),
  workspaceId: z.string().nullable().optional(), // the project that it is told in; null: in none
});
export type EvolutionMemory = z.infer<typeof EvolutionMemory>;

export const EvolutionInsight = z.object({
  id: z.string(), // the same for the same observation
  agentId: z.string(),
  kind: z.enum(['strength', 'weakness', 'opportunity', 'regression', 'info']),
  message: z.string(),
  evidence: z.array(EvidenceRef),
});
export type EvolutionInsight = z.infer<typeof EvolutionInsight>;
