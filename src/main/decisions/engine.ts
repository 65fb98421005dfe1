/** What the maestro's tools ask of the decision engine. */
import type { DecisionContext } from './context.ts';

/** The first three are asked together, when a pane opens. */
export type DecisionKind = 'which_model' | 'which_agent' | 'task_difficulty' | 'next_action' | 'admit_pane';

export interface DecisionEnvelope {
  /** An id or a word that was offered; the difficulty of a task is a record. */
  decision: unknown;
  confidence: number;
  /** How strongly a second question backs the answer; null when none does. */
  guard: number | null;
  metadata: { latencyMs: number };
}

interface Refusal {
  refusal: string | null;
  /** The numbers that were too low. */
  confidence: number | null;
  guard: number | null;
}

/** Never rejects: what fails is a refusal. */
export interface MaestroDecisionEngine {
  enabled(): boolean;
  decideDetailed(
    kind: DecisionKind,
    context: DecisionContext,
  ): Promise<{ envelope: DecisionEnvelope | null } & Refusal>;
  decideDelegationDetailed(
    context: DecisionContext,
    kinds: readonly DecisionKind[],
  ): Promise<{
    envelopes: Partial<Record<DecisionKind, DecisionEnvelope>>;
    refusals: Partial<Record<DecisionKind, string>>;
    refusalStats?: Partial<Record<DecisionKind, Omit<Refusal, 'refusal'>>>;
  }>;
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
