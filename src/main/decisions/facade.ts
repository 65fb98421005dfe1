/** The decision engine: asks its provider only what is worth asking, and takes only what was offered. */
import { ovixRuntimeKind } from '../ovix/createPort.ts';
import { PANE_ADMISSION_CANDIDATES } from './admission.ts';
import type { DecisionContext } from './context.ts';
import {
  DECISION_KINDS,
  DECISION_REFUSAL_REASONS,
  type DecisionKind,
  type DecisionRefusalReason,
  type DecisionResults,
  DELEGATION_KINDS,
  type MaestroDecisionEngine,
} from './engine.ts';

export interface DecisionRequest {
  kinds: readonly DecisionKind[];
  context: DecisionContext;
}

export interface DecisionProvider {
  available(): boolean;
  /** Never rejects. */
  decideDetailed(request: DecisionRequest): Promise<DecisionResults>;
}

/** What the variables say. The engine also needs somebody to ask. */
export const decisionEngineEnabled = (env: NodeJS.ProcessEnv, packaged: boolean): boolean =>
  ovixRuntimeKind(env, packaged) !== 'off' && env.OVIX_DECISION_ENGINE_ENABLED !== '0';

export const refuseAll = (kinds: readonly DecisionKind[], reason: DecisionRefusalReason): DecisionResults => ({
  envelopes: {},
  refusals: Object.fromEntries(kinds.map((kind) => [kind, reason])),
  refusalStats: {},
});

/** null: this kind is no choice among resources. */
export const candidatesFor = (kind: DecisionKind, context: DecisionContext): string[] | null => {
  if (kind === 'which_model') return context.availableModels.map(({ id }) => id);
  if (kind === 'which_agent') return context.availableAgents.map(({ id }) => id);
  return kind === 'admit_pane' ? [...PANE_ADMISSION_CANDIDATES] : null;
};

const zeros = <Name extends string>(names: readonly Name[]) =>
  Object.fromEntries(names.map((name) => [name, 0])) as Record<Name, number>;

export class FacadeDecisionEngine implements MaestroDecisionEngine {
  readonly enabled: () => boolean;
  readonly #provider: DecisionProvider;
  readonly #stats = { asks: 0, decisions: zeros(DECISION_KINDS), refusals: zeros(DECISION_REFUSAL_REASONS) };

  constructor(provider: DecisionProvider, enabled: () => boolean) {
    this.#provider = provider;
    this.enabled = enabled;
  }

  stats() {
    return structuredClone(this.#stats);
  }

  /** A kind of the delegation brings the two others along, so that equal frames can share one answer. */
  async decideDetailed(kind: DecisionKind, context: DecisionContext) {
    const kinds = DELEGATION_KINDS.includes(kind) ? DELEGATION_KINDS : [kind];
    const { envelopes, refusals, refusalStats } = await this.#runDetailed(kinds, context);
    const { confidence = null, guard = null } = refusalStats[kind] ?? {};
    return { envelope: envelopes[kind] ?? null, refusal: refusals[kind] ?? null, confidence, guard };
  }

  decideDelegationDetailed(context: DecisionContext, kinds = DELEGATION_KINDS): Promise<DecisionResults> {
    return this.#runDetailed(kinds, context);
  }

  /** Why a kind is not even asked. */
  #undecidable(kind: DecisionKind, context: DecisionContext): DecisionRefusalReason | null {
    if (!this.enabled()) return 'flag_off';
    if (!this.#provider.available()) return 'no_provider';
    if (context.squadId === null) return 'no_squad';
    if (kind === 'next_action' && !context.evaluation) return 'no_evaluation';
    if (kind === 'admit_pane' && !context.admission) return 'no_evaluation';
    const count = candidatesFor(kind, context)?.length;
    return count === 0 ? 'no_candidates' : count === 1 ? 'single_candidate' : null;
  }

  async #runDetailed(wanted: readonly DecisionKind[], context: DecisionContext): Promise<DecisionResults> {
    const results: DecisionResults = { envelopes: {}, refusals: {}, refusalStats: {} };
    const refuse = (kind: DecisionKind, reason: DecisionRefusalReason) => {
      results.refusals[kind] = reason;
      this.#stats.refusals[reason]++;
    };
    const kinds: DecisionKind[] = [];
    for (const kind of wanted) {
      const reason = this.#undecidable(kind, context);
      if (reason) refuse(kind, reason);
      else kinds.push(kind);
    }
    if (kinds.every((kind) => kind === 'task_difficulty')) return results; // nothing acts on it

    this.#stats.asks++;
    const { envelopes, refusals, refusalStats } = await this.#provider.decideDetailed({ kinds, context });
    for (const kind of kinds) {
      const envelope = envelopes[kind];
      if (!envelope) refuse(kind, refusals[kind] ?? 'provider_fallback');
      else if (candidatesFor(kind, context)?.every((id) => id !== envelope.decision)) refuse(kind, 'out_of_squad');
      else {
        results.envelopes[kind] = envelope;
        this.#stats.decisions[kind]++;
      }
    }
    return { ...results, refusalStats };
  }
}

/** null while the engine is off: switching it on later needs a new start, as the tools' descriptions depend on it. */
export const createMaestroDecisionEngine = (provider: DecisionProvider, enabled: () => boolean) =>
  enabled() ? new FacadeDecisionEngine(provider, enabled) : null;
