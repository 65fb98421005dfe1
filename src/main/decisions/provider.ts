/** Answers the engine's requests by asking the decision service. It reads only what the gate has accepted. */
import { cutText } from '@halvek/shared/values';
import type { OvixDecision, OvixFallbackReason, OvixPort } from '../ovix/port.ts';
import { redactOvixText } from '../ovix/redact.ts';
import {
  buildDelegationAsk,
  buildNextActionAsk,
  buildPaneAdmissionAsk,
  difficultyLevel,
  type MaestroAsk,
} from './asks.ts';
import type { DecisionEnvelope, DecisionKind, DecisionRefusalReason, DecisionResults } from './engine.ts';
import { candidatesFor, type DecisionProvider, type DecisionRequest, refuseAll } from './facade.ts';

export class OvixDecisionProvider implements DecisionProvider {
  readonly name = 'ovix';
  readonly #port: OvixPort | null;
  readonly #secrets: () => string[];

  constructor(port: OvixPort | null, secrets: () => string[] = () => []) {
    this.#port = port;
    this.#secrets = secrets;
  }

  /** Also while the port is not connected: it then falls back at once. */
  available(): boolean {
    return this.#port !== null;
  }

  async decideDetailed(request: DecisionRequest): Promise<DecisionResults> {
    if (!this.#port) return refuseAll(request.kinds, 'no_provider');
    try {
      const ask = askFor(request);
      if (!ask) return refuseAll(['admit_pane'], 'no_evaluation');
      if (process.env.EVU_OVIX_DEBUG === '1') logFrame(ask, this.#secrets());
      const kinds = request.kinds.filter((kind) => kind in ask.questions);
      const { decision, fallback } = await this.#port.askDetailed(ask);
      if (!decision) return refuseAll(kinds, FALLBACK_REASONS[fallback] ?? 'provider_error');

      const results: DecisionResults = { envelopes: {}, refusals: {}, refusalStats: {} };
      for (const kind of kinds) {
        const question = ask.questions[kind]!;
        const labels = question.type === 'choice' ? Object.keys(question.criteria) : [];
        const envelope = this.#envelope(kind, decision, candidatesFor(kind, request.context) ?? labels);
        if (envelope) results.envelopes[kind] = envelope;
        else {
          const { confidence = null, guard = null } = decision.gate[kind] ?? {};
          results.refusals[kind] = gateReason(decision, kind);
          if (kind !== 'task_difficulty') results.refusalStats[kind] = { confidence, guard };
        }
      }
      return results;
    } catch (error) {
      console.error('[ovix] a decision could not be asked for:', error);
      return refuseAll(request.kinds, 'provider_error');
    }
  }

  #envelope(kind: DecisionKind, from: OvixDecision, candidatesOffered: string[]): DecisionEnvelope | null {
    const answer = from.accepted[kind];
    if (!answer || answer.type === 'noul') return null;
    const decision = answer.type === 'choice' ? answer.choice : difficultyLevel(answer.score);
    const alternatives = Object.entries((answer.type === 'choice' && answer.probabilities) || {})
      .flatMap(([id, probability]) => (id === decision ? [] : { id, probability }))
      .toSorted((a, b) => b.probability - a.probability);
    const { model, elapsedMs: latencyMs, upstreamMs = null, usage, cached } = from;
    return {
      kind,
      decision,
      confidence: answer.confidence,
      guard: from.gate[kind]?.guard ?? null,
      alternatives,
      metadata: { provider: this.name, model, latencyMs, upstreamMs, usage, cached, candidatesOffered },
    };
  }
}

/** One frame for a request; kinds that it does not ask get neither an answer nor a refusal. */
const askFor = ({ kinds, context }: DecisionRequest): MaestroAsk | undefined => {
  if (kinds.includes('admit_pane')) return context.admission && buildPaneAdmissionAsk(context, context.admission);
  if (kinds.includes('next_action')) return buildNextActionAsk(context);
  return buildDelegationAsk(context, {
    askModel: kinds.includes('which_model'),
    askAgent: kinds.includes('which_agent'),
  });
};

const FALLBACK_REASONS: Partial<Record<OvixFallbackReason, DecisionRefusalReason>> = {
  timeout: 'timeout',
  malformed_answer: 'malformed_response',
};

const gateReason = ({ rejected, gate }: OvixDecision, kind: DecisionKind): DecisionRefusalReason => {
  if (rejected[kind] === 'unoffered_choice') return 'resource_outside_squad';
  if (gate[kind]?.reason === 'low_confidence') return 'confidence_below_threshold';
  return gate[kind]?.reason === 'low_guard' ? 'guard_below_threshold' : 'provider_fallback';
};

/** For those who tune the engine. People send logs to others, so it holds no more than the frame does. */
const logFrame = ({ label, state, questions }: MaestroAsk, secrets: string[]) => {
  const { title, description, taskType = null, acceptance = [] } = state.task;
  const shown = (text: string, most: number) =>
    `(${text.length})=${JSON.stringify(cutText(redactOvixText(text, { secrets }), most))}`;
  const words = [
    `title${shown(title, 220)}`,
    `desc${shown(description, 400)}`,
    `taskType=${JSON.stringify(taskType)}`,
    `acceptance=${acceptance.length}`,
    `stateBytes=${JSON.stringify(state).length}`,
    `questions=[${Object.keys(questions).join()}]`,
  ];
  console.log(`[ovix:frame] ${label} ${words.join(' ')}`);
};
