/** Which agent a new pane is opened as, and which model it runs. A refusal leaves the choice to the fixed rules. */
import type { Effort } from '@halvek/shared/domain/adapter';
import type { Agent } from '@halvek/shared/domain/squad';
import { buildDecisionContext, type DecisionContext, type DecisionTask, mayUse } from './context.ts';
import type { AgentRouting, ModelRouting, PaneDecisions, RoutingFrame } from './contract.ts';
import {
  answerStats,
  type DecisionEnvelope,
  type DecisionKind,
  type DecisionResults,
  type MaestroDecisionEngine,
} from './engine.ts';
import { MAESTRO_CAPS, shortened } from './text.ts';

type ModelRequest = Parameters<PaneDecisions['routeModel']>[0];
type AgentRequest = Parameters<PaneDecisions['routeAgent']>[0];

const NO_ANSWER = { candidatesOffered: [], confidence: null, guard: null, latencyMs: null };

/** What the engine reads about the work: the card, and what the maestro has said of the pane. */
export const routingTask = ({
  agent,
  effort,
  card,
}: {
  agent: Pick<Agent, 'name' | 'description'> | null;
  effort: Effort | null;
  card: RoutingFrame['card'];
}): DecisionTask => {
  const role = agent
    ? `Opened as: ${agent.name} — ${agent.description}`
    : 'No specialist role was named for this pane.';
  const own = agent && !card ? agent.description : role;
  const wanted = effort ? `Effort the maestro asked for: ${effort}.` : '';
  // The card gives way, so that the rest is never cut off.
  const room = Math.max(200, MAESTRO_CAPS.description - (own.length + wanted.length + 2) - 1);
  const work = card?.description.trim() ? card.description : '';
  return {
    title: card?.title.trim() ? card.title : agent ? `${agent.name} pane` : 'executor pane',
    description: [shortened(work, room), own, wanted].filter(Boolean).join(' '),
    cardId: card?.id ?? null,
    taskType: null,
    acceptance: [],
  };
};

export const routeModel = async (
  engine: MaestroDecisionEngine | null,
  { adapter, crossProvider, agent, mission, ...frame }: ModelRequest,
): Promise<ModelRouting> => {
  if (!engine?.enabled()) return { model: null, refusal: 'engine_off', ...NO_ANSWER };
  if (!mission) return { model: null, refusal: 'no_mission', ...NO_ANSWER };
  const task = routingTask({ ...frame, agent });
  const context = buildDecisionContext({ ...frame, mission, adapter, crossProvider, task });
  const candidatesOffered = context.availableModels.map(({ id }) => id);

  const { envelope, refusal, confidence, guard } = await engine.decideDetailed('which_model', context);
  if (!envelope) {
    const numbers = { candidatesOffered, confidence, guard, latencyMs: null };
    return { model: null, refusal: refusal ?? 'provider_fallback', ...numbers };
  }
  const stats = { candidatesOffered, ...answerStats(envelope) };
  const chosen = context.availableModels.find(({ id }) => id === envelope.decision);
  if (!chosen) return { model: null, refusal: 'out_of_squad', ...stats };
  if (!canRun(chosen.adapter, context, crossProvider)) return { model: null, refusal: 'wrong_adapter', ...stats };
  return { model: chosen.id, ...(crossProvider && { adapter: chosen.adapter }), refusal: null, ...stats };
};

export const routeAgent = async (
  engine: MaestroDecisionEngine | null,
  { pinnedAdapter, crossProvider, suppressModelDecision, mission, ...frame }: AgentRequest,
): Promise<AgentRouting> => {
  if (!engine?.enabled()) return { agentId: null, refusal: 'engine_off', ...NO_ANSWER, model: null };
  if (!mission) return { agentId: null, refusal: 'no_mission', ...NO_ANSWER, model: null };
  const { usableAdapters, defaultAdapter } = frame.constraints;
  const context = buildDecisionContext({
    ...frame,
    mission,
    adapter: pinnedAdapter ?? defaultAdapter ?? 'claude',
    crossProvider,
    task: routingTask({ ...frame, agent: null }),
    catalogAgents: frame.catalogAgents.filter(({ adapter }) => pinnedAdapter || mayUse(usableAdapters, adapter)),
  });
  const candidatesOffered = context.availableAgents.map(({ id }) => id);

  const kinds: DecisionKind[] = ['which_agent', 'task_difficulty'];
  const answer = await engine.decideDelegationDetailed(
    context,
    suppressModelDecision ? kinds : ['which_model', ...kinds],
  );
  const model = carriedModel(answer, context, crossProvider);
  const envelope = answer.envelopes.which_agent;
  if (!envelope) {
    const { confidence = null, guard = null } = answer.refusalStats.which_agent ?? {};
    const refusal = answer.refusals.which_agent ?? 'provider_fallback';
    return { agentId: null, refusal, candidatesOffered, confidence, guard, latencyMs: null, model };
  }
  const stats = { candidatesOffered, ...answerStats(envelope) };
  const agentId = candidatesOffered.find((id) => id === envelope.decision);
  if (!agentId) return { agentId: null, refusal: 'out_of_squad', ...stats, model };
  return { agentId, refusal: null, ...stats, model };
};

/** The ask for the agent has answered the model, too: the caller need not ask again. null: there was nothing to choose. */
const carriedModel = (
  answer: DecisionResults,
  context: DecisionContext,
  crossProvider: boolean,
): AgentRouting['model'] => {
  if (context.squadId !== null && context.availableModels.length <= 1) return null;
  const envelope: DecisionEnvelope | undefined = answer.envelopes.which_model;
  const chosen = context.availableModels.find(
    ({ id, adapter }) => id === envelope?.decision && canRun(adapter, context, crossProvider),
  );
  const frame = {
    frameAdapter: context.adapter,
    crossProvider,
    candidatesOffered: context.availableModels.map(({ id }) => id),
  };
  if (envelope && chosen) {
    const adapter = crossProvider ? { adapter: chosen.adapter } : {};
    return { model: chosen.id, ...adapter, ...frame, ...answerStats(envelope), refusal: null };
  }
  const { confidence = null, guard = null } = answer.refusalStats.which_model ?? {};
  const refusal = answer.refusals.which_model ?? 'provider_fallback';
  return { model: null, ...frame, confidence, guard, latencyMs: envelope?.metadata.latencyMs ?? null, refusal };
};

const canRun = (adapter: DecisionContext['adapter'], context: DecisionContext, crossProvider: boolean): boolean =>
  crossProvider ? mayUse(context.constraints.usableAdapters, adapter) : adapter === context.adapter;
