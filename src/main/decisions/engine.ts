/** What the maestro's tools ask of the decision engine. */
import type { OvixUsage } from '../ovix/protocol.ts';
import type { DecisionContext } from './context.ts';

/** The questions that are asked together, when a pane opens. */
export const DELEGATION_KINDS: readonly DecisionKind[] = ['which_model', 'which_agent', 'task_difficulty'];
export const DECISION_KINDS = ['which_model', 'which_agent', 'task_difficulty', 'next_action', 'admit_pane'] as const;
export type DecisionKind = (typeof DECISION_KINDS)[number];

export const DECISION_REFUSAL_REASONS = [
  'flag_off',
  'no_squad',
  'no_candidates',
  'single_candidate',
  'out_of_squad',
  'no_provider',
  'no_evaluation',
  'provider_fallback',
  'timeout',
  'confidence_below_threshold',
  'guard_below_threshold',
  'malformed_response',
  'provider_error',
  'resource_outside_squad',
] as const;
export type DecisionRefusalReason = (typeof DECISION_REFUSAL_REASONS)[number];

export interface DecisionEnvelope {
  kind: DecisionKind;
  /** An id or a word that was offered; the difficulty of a task is a record. */
  decision: unknown;
  confidence: number;
  /** How strongly a second question backs the answer; null when none does. */
  guard: number | null;
  /** The other labels, the most probable first. */
  alternatives: { id: string; probability: number }[];
  metadata: {
    provider: string;
    model: string;
    latencyMs: number;
    upstreamMs: number | null;
    usage: OvixUsage;
    cached: boolean;
    candidatesOffered: string[];
  };
}

interface Refusal {
  refusal: string | null;
  /** The numbers that were too low. */
  confidence: number | null;
  guard: number | null;
}

export interface DecisionResults {
  envelopes: Partial<Record<DecisionKind, DecisionEnvelope>>;
  refusals: Partial<Record<DecisionKind, DecisionRefusalReason>>;
  refusalStats: Partial<Record<DecisionKind, Omit<Refusal, 'refusal'>>>;
}

/** Never rejects: what fails is a refusal. */
export interface MaestroDecisionEngine {
  enabled(): boolean;
  decideDetailed(
    kind: DecisionKind,
    context: DecisionContext,
  ): Promise<{ envelope: DecisionEnvelope | null } & Refusal>;
  decideDelegationDetailed(context: DecisionContext, kinds: readonly DecisionKind[]): Promise<DecisionResults>;
}

export const answerStats = ({ confidence, guard, metadata }: DecisionEnvelope) => ({
  confidence,
  guard,
  latencyMs: metadata.latencyMs,
});

/** One line on a decision, for those who tune the engine. */
export const debugDecision = (
  kind: DecisionKind,
  { refusal, confidence, guard, latencyMs }: Refusal & { latencyMs: number | null },
  ...words: (string | null)[]
): void => {
  if (process.env.EVU_OVIX_DEBUG !== '1' || refusal === 'engine_off') return;
  const numbers = [`confidence=${confidence ?? '-'}`, `guard=${guard ?? '-'}`, `elapsedMs=${latencyMs ?? '-'}`];
  console.log([`[ovix:${kind}]`, ...words.filter((word) => word !== null), ...numbers].join(' '));
};
