import { z } from 'zod';
import { count, epochMs } from '../../schema.ts';
import {
  EvolutionBenchmark,
  EvolutionCandidate,
  EvolutionDecision,
  EvolutionEvent,
  EvolutionHypothesis,
  EvolutionInsight,
} from './candidate.ts';
import { AgentExecution, EvolutionMetric, FitnessScore, MetricDelta } from './execution.ts';
import {
  AgentLineage,
  AgentVersion,
  EvolutionVersionStatus,
  GenomeChange,
  GenomeDiffEntry,
  VersionLabel,
} from './genome.ts';
import { EvolutionAutonomy } from './settings.ts';

export const AgentEvolutionState = z.enum(['insufficient_evidence', 'observing', 'evolving', 'paused']);
export type AgentEvolutionState = z.infer<typeof AgentEvolutionState>;

export const VersionRef = z.object({ id: z.string(), label: VersionLabel, status: EvolutionVersionStatus });
export type VersionRef = z.infer<typeof VersionRef>;

/** One agent's line in the overview. Counts and fitness are those of the active version. */
export const AgentEvolutionSummary = z.object({
  agentId: z.string(),
  name: z.string(),
  shortLabel: z.string(),
  accent: z.string(),
  activeVersion: VersionRef,
  versionCount: count(),
  executionCount: count(),
  openExecutions: count(),
  fitness: FitnessScore,
  state: AgentEvolutionState,
  pausedUntil: epochMs().nullable(),
  lastExecutionAt: epochMs().nullable(),
  lastEvolutionAt: epochMs().nullable(),
  parentFitness: FitnessScore.nullable().optional(),
  awaitingApproval: count().optional(),
  pauseReason: z.string().nullable().optional(),
});
export type AgentEvolutionSummary = z.infer<typeof AgentEvolutionSummary>;

export const EvolutionOverview = z.object({
  stats: z.object({
    agentsEvolving: count(),
    evolutions: count(),
    successful: count(), // promoted and still standing
    rolledBack: count().optional(),
    rejected: count(),
    avgImprovementPct: z.number().nullable(),
    costReductionPct: z.number().nullable(),
    awaitingApproval: count().optional(),
  }),
  agents: z.array(AgentEvolutionSummary),
  autonomy: EvolutionAutonomy,
  enabled: z.boolean(),
});
export type EvolutionOverview = z.infer<typeof EvolutionOverview>;

export const VersionFitness = z.object({ versionId: z.string(), metrics: EvolutionMetric, fitness: FitnessScore });
export type VersionFitness = z.infer<typeof VersionFitness>;

export const EvolutionAgentView = z.object({
  summary: AgentEvolutionSummary,
  lineage: AgentLineage,
  versions: z.array(AgentVersion), // oldest first
  fitnessByVersion: z.array(VersionFitness),
  candidates: z.array(EvolutionCandidate), // oldest first
  insights: z.array(EvolutionInsight),
  recentExecutions: z.array(AgentExecution), // newest first
});
export type EvolutionAgentView = z.infer<typeof EvolutionAgentView>;

export const EvolutionVersionView = z.object({
  version: AgentVersion,
  isActive: z.boolean(),
  metrics: EvolutionMetric,
  fitness: FitnessScore,
  candidateId: z.string().nullable(),
  recentExecutions: z.array(AgentExecution), // newest first
});
export type EvolutionVersionView = z.infer<typeof EvolutionVersionView>;

/** Two versions of one agent. */
export const EvolutionCompareView = z.object({
  from: AgentVersion,
  to: AgentVersion,
  fromFitness: VersionFitness,
  toFitness: VersionFitness,
  deltas: z.array(MetricDelta), // one for each metric, in their order
  fitnessDelta: z.number().nullable(),
  changes: z.array(GenomeChange),
  diff: z.array(GenomeDiffEntry),
});
export type EvolutionCompareView = z.infer<typeof EvolutionCompareView>;

/** Everything about one candidate. */
export const EvolutionDetailView = z.object({
  candidate: EvolutionCandidate,
  hypothesis: EvolutionHypothesis,
  baseVersion: AgentVersion,
  candidateVersion: AgentVersion,
  changes: z.array(GenomeChange),
  diff: z.array(GenomeDiffEntry),
  benchmark: EvolutionBenchmark.nullable(), // the latest
  decisions: z.array(EvolutionDecision), // oldest first
  impact: z.object({ before: EvolutionMetric, after: EvolutionMetric, deltas: z.array(MetricDelta) }).nullable(),
  events: z.array(EvolutionEvent), // newest first
});
export type EvolutionDetailView = z.infer<typeof EvolutionDetailView>;

export const EvolutionChangedKind = z.enum(['execution', 'lineage', 'version', 'candidate', 'event', 'settings']);
export type EvolutionChangedKind = z.infer<typeof EvolutionChangedKind>;

/** A hint to fetch again. One notice may stand for a burst of changes; then it names what they share. */
export const EvolutionChanged = z.object({
  kind: EvolutionChangedKind, // of the first change
  agentId: z.string().nullable(), // null: the settings, or several agents
  id: z.string().nullable(),
  at: epochMs(),
  kinds: z.array(EvolutionChangedKind).optional(),
  agentIds: z.array(z.string()).optional(),
});
export type EvolutionChanged = z.infer<typeof EvolutionChanged>;

/** Why an agent isn't analysed now. */
export const EvolutionAnalysisRefusal = z.enum([
  'analysis_running',
  'paused',
  'evolution_open', // an open candidate must be decided first
]);
export type EvolutionAnalysisRefusal = z.infer<typeof EvolutionAnalysisRefusal>;
