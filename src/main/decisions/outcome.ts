/** What an executor's report shows, and what the maestro might do next. Advice only. */
import type { ModelOption } from '@halvek/shared/domain/modelCatalog';
import type { SuggestedNextAction } from '../state/inbox/entry.ts';
import { buildDecisionContext, type DecisionContext } from './context.ts';
import type { JudgedReport, OutcomeEvaluation } from './contract.ts';
import { answerStats, type MaestroDecisionEngine } from './engine.ts';

type Verdict = SuggestedNextAction['verdict'];

/** The answers that are offered, and what each tells the maestro. */
export const VERDICT_OF = {
  succeed: 'SUCCESS',
  retry: 'RETRY',
  change_model: 'CHANGE_MODEL',
  change_agent: 'CHANGE_AGENT',
  escalate: 'ESCALATE_TO_MAESTRO',
} as const satisfies Record<string, Verdict>;
export type NextAction = keyof typeof VERDICT_OF;

const NOTHING: OutcomeEvaluation = {
  verdict: null,
  refusal: null,
  downgraded: null,
  suggestedModel: null,
  suggestedAgent: null,
  alternatives: [],
  confidence: null,
  guard: null,
  latencyMs: null,
};

const TIERS: readonly string[] = ['fast', 'standard', 'frontier'];

/** The weakest that is stronger than the current one; without a stronger one, the first other. */
export const strongerModel = (
  candidates: readonly Pick<ModelOption, 'id' | 'tier'>[],
  current: string | null,
): string | null => {
  const rank = (model: Pick<ModelOption, 'tier'> | undefined) => TIERS.indexOf(model?.tier ?? '');
  const least = rank(candidates.find(({ id }) => id === current));
  const others = candidates.filter(({ id }) => id !== current);
  const [stronger] = others.filter((model) => rank(model) > least).toSorted((a, b) => rank(a) - rank(b));
  return (stronger ?? others[0])?.id ?? null;
};

export const evaluateOutcome = async (
  engine: MaestroDecisionEngine | null,
  { mission, current, ...report }: JudgedReport,
): Promise<OutcomeEvaluation> => {
  if (!engine?.enabled()) return { ...NOTHING, refusal: 'engine_off' };
  if (!mission) return { ...NOTHING, refusal: 'no_mission' };
  const context = buildDecisionContext({ ...report, mission });
  const { envelope, refusal, confidence, guard } = await engine.decideDetailed('next_action', context);
  if (!envelope) return { ...NOTHING, refusal: refusal ?? 'provider_fallback', confidence, guard };
  const stats = { ...NOTHING, ...answerStats(envelope) };
  const action = Object.keys(VERDICT_OF).find((name) => name === envelope.decision) as NextAction | undefined;
  if (!action) return { ...stats, refusal: 'out_of_squad' };
  return { ...stats, ...advice(action, context, current) };
};

const advice = (
  action: NextAction,
  { availableModels, availableAgents }: DecisionContext,
  current: JudgedReport['current'],
): Partial<OutcomeEvaluation> => {
  const verdict = VERDICT_OF[action];
  const besides = (offered: readonly { id: string }[], id: string | null) =>
    offered.map((candidate) => candidate.id).filter((candidate) => candidate !== id);
  if (action === 'change_model') {
    const suggestedModel = strongerModel(availableModels, current.model);
    if (!suggestedModel) return { verdict: 'ESCALATE_TO_MAESTRO', downgraded: 'no_other_model' };
    return { verdict, suggestedModel, alternatives: besides(availableModels, current.model) };
  }
  if (action === 'change_agent') {
    const alternatives = besides(availableAgents, current.agentId);
    if (!alternatives[0]) return { verdict: 'ESCALATE_TO_MAESTRO', downgraded: 'no_other_agent' };
    return { verdict, suggestedAgent: alternatives[0], alternatives };
  }
  return { verdict };
};

export const suggestedNextActionOf = ({
  verdict,
  suggestedModel: model,
  suggestedAgent: agent,
  confidence,
  downgraded,
}: OutcomeEvaluation): SuggestedNextAction | null =>
  verdict && { verdict, model, agent, confidence: confidence ?? 0, downgraded };
