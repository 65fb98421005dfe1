/** What the engine asks of a model. */
import {
  type BenchmarkCaseResult,
  type BenchmarkCaseSet,
  type EvolutionMemory,
  SuccessMetric,
} from '@halvek/shared/domain/evolution/candidate';
import { type AgentGenome, GenomeField } from '@halvek/shared/domain/evolution/genome';
import { text, trimmedText } from '@halvek/shared/schema';
import { z } from 'zod';
import type { BenchmarkTask } from '../../state/evolutionFeed/taskOf.ts';
import type { FailurePattern } from '../judgement/patterns.ts';

/** No turn is started with less. */
export const MIN_CAP_USD = 0.01;

export interface EvolutionRuntime {
  readonly name: 'claude' | 'fake';
  propose(request: ProposalRequest): Promise<ProposalResult>;
  /** What goes wrong is a result "error". It fails only when the app ends. */
  runCase(request: CaseRequest): Promise<CaseRun>;
}

export interface ProposalRequest {
  agentId: string;
  agentName: string;
  baseLabel: string;
  baseGenome: AgentGenome;
  pattern: Pick<FailurePattern, 'label' | 'occurrences' | 'share'>;
  evidence: readonly object[];
  lessons: readonly Pick<EvolutionMemory, 'result' | 'lesson'>[];
  editableFields: readonly GenomeField[];
  knownSkills: readonly string[];
  note: string | null;
}

export const ProposalResult = z.object({
  hypothesis: trimmedText(1, 2000),
  expectedImpact: trimmedText(1, 1000),
  risks: z.array(text(500)).max(10).default([]),
  successMetrics: z.array(SuccessMetric).max(8).default([]),
  changes: z
    .array(z.object({ field: GenomeField, after: z.unknown().optional() })) // the whole new value
    .min(1)
    .max(8),
});
export type ProposalResult = z.infer<typeof ProposalResult>;

export type Side = 'baseline' | 'candidate';

export interface CaseRequest {
  side: Side;
  genome: AgentGenome;
  set: BenchmarkCaseSet;
  caseId: string;
  task: BenchmarkTask;
  failureNotes: readonly string[];
  budgetUsd: number;
}

export interface CaseRun {
  result: BenchmarkCaseResult;
  usd: number;
  durationMs: number;
  tokens: number;
  securityIssue: boolean;
  note: string | null;
}
