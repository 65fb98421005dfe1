/**
 * Which agent, program and model a new pane gets. What the maestro names holds or is refused. What it leaves open comes
 * from the mission and its squad, the decision engine, the user's default program and the agent's own record; such a
 * choice gives way where it can't run.
 */
import { paneDefaultModelFor } from '@halvek/adapters/specs';
import type { AdapterId, Effort } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { findModelOption } from '@halvek/shared/domain/modelCatalog';
import { type Agent, resolveAgentModel, resolveModelPool } from '@halvek/shared/domain/squad';
import { agentById } from '../../catalogue/agents.ts';
import { CATALOG } from '../../catalogue/catalogue.ts';
import type { AgentRouting, ModelRouting, PaneDecisions, RoutingFrame } from '../../decisions/contract.ts';
import type { ToolKit } from '../kit/index.ts';
import { usableAdapters } from '../kit/panes.ts';
import { ToolRefusal } from '../kit/refusal.ts';
import type { ToolCallContext } from '../tool.ts';

interface PaneWish {
  agentId?: string | undefined;
  adapter?: AdapterId | undefined;
  model?: string | undefined;
  effort?: Effort | undefined;
  cardId?: string | undefined;
  missionId?: string | null | undefined;
}

interface PaneChoice {
  agent: Agent | null;
  adapter: AdapterId;
  model: string;
  frame: RoutingFrame;
  /** What the decision engine has answered, for its log. */
  routed: { agent?: AgentRouting; model?: ModelRouting };
}

export const enabledDecisions = ({ services }: ToolKit): PaneDecisions | undefined => {
  const decisions = services.decisions?.();
  return decisions?.enabled() ? decisions : undefined;
};

export const choosePane = async (kit: ToolKit, wish: PaneWish, ctx: ToolCallContext): Promise<PaneChoice> => {
  const { mission, squad } = kit.missionSquadFor(ctx);
  const decisions = enabledDecisions(kit);
  if (wish.agentId && !agentById(wish.agentId)) {
    throw new ToolRefusal('UNKNOWN_AGENT', `Agent "${wish.agentId}" does not exist in the catalog.`);
  }
  const card = decisions && wish.cardId ? cardOnMission(kit, ctx, wish) : null;
  const userDefault = await kit.state.maestros.userDefaultAdapter();
  const clis = await detectedClis(kit);
  const frame: RoutingFrame = {
    mission,
    squad,
    catalogAgents: CATALOG.agents,
    effort: wish.effort ?? null,
    card,
    constraints: { usableAdapters: usableAdapters(clis), defaultAdapter: userDefault },
  };

  const byAgent = await chooseAgent(kit, wish, ctx, frame, clis);
  const { agent } = byAgent;
  const routed: PaneChoice['routed'] = byAgent.routing ? { agent: byAgent.routing } : {};

  const pool = resolveModelPool(mission?.modelPool, squad?.modelPool);
  const forAgent = agent && !wish.model ? resolveAgentModel(agent.id, mission?.agentModels, squad?.agentModels) : null;
  const override = forAgent && (pool.length === 0 || pool.includes(forAgent)) ? forAgent : null;
  const preferred = adapterOf(override) ?? userDefault;
  const softPin = pool.length === 0 || pool.some((id) => adapterOf(id) === preferred) ? preferred : null;
  let adapter = wish.adapter ?? softPin ?? agent?.adapter ?? 'claude';
  const crossProvider = !wish.adapter && !softPin && !wish.model && !override;
  const missing = unusable(adapter, clis);
  if (missing) throw adapterUnavailable(missing, clis);

  const fixedModel = wish.model || override || agent?.model || paneDefaultModelFor(adapter);
  let model = fixedModel;
  if (decisions && !wish.model && !override) {
    const carried = routed.agent?.model;
    const answersThis = carried?.crossProvider === crossProvider && (crossProvider || carried.frameAdapter === adapter);
    routed.model = answersThis ? carried : await decisions.routeModel({ ...frame, adapter, crossProvider, agent });
    model = routed.model.model ?? model;
    const target = routed.model.adapter;
    if (crossProvider && target && target !== adapter) {
      if (unusable(target, await detectedClis(kit))) model = fixedModel;
      else adapter = target;
    }
  }

  const owner = adapterOf(model);
  if (owner && owner !== adapter) {
    if (wish.model) {
      throw new ToolRefusal(
        'MODEL_ADAPTER_MISMATCH',
        `Model "${model}" belongs to the "${owner}" adapter and cannot run on "${adapter}". Pick a model of this pane's adapter, or change the \`adapter\`/\`agentId\` arg.`,
      );
    }
    model = paneDefaultModelFor(adapter);
  }
  const choice = { agent, adapter, model, frame, routed };
  if (pool.length === 0) return choice;
  try {
    return { ...choice, ...fitPool(pool, choice, wish, await detectedClis(kit)) };
  } catch (refusal) {
    const site = kit.paneDecisionSite(ctx, adapter, agent?.id ?? null);
    if (routed.model) kit.services.decisionLog?.recordModelRouting(site, routed.model);
    throw refusal;
  }
};

/** The agent that the maestro names, or that the decision engine finds in the squad. */
const chooseAgent = async (
  kit: ToolKit,
  wish: PaneWish,
  ctx: ToolCallContext,
  frame: RoutingFrame,
  clis: readonly CliInfo[],
): Promise<{ agent: Agent | null; routing?: AgentRouting }> => {
  const members = frame.squad?.agentIds ?? [];
  const isMember = (id: string) => members.length === 0 || members.includes(id);
  if (wish.agentId) {
    if (isMember(wish.agentId)) return { agent: agentById(wish.agentId)! };
    throw new ToolRefusal(
      'AGENT_NOT_IN_SQUAD',
      `Agent "${wish.agentId}" is not in this mission's squad. Squad agents: ${members.join(', ')}. Retry pane_create with one of them.`,
    );
  }
  const decisions = enabledDecisions(kit);
  if (!decisions || (wish.adapter && unusable(wish.adapter, clis))) return { agent: null };
  const routing = await decisions.routeAgent({
    ...frame,
    pinnedAdapter: wish.adapter ?? null,
    crossProvider: !wish.adapter && !wish.model && !frame.constraints.defaultAdapter,
    suppressModelDecision: Boolean(wish.model),
  });
  const agent = (routing.agentId && agentById(routing.agentId)) || null;
  if (!agent || isMember(agent.id)) return { agent, routing };
  kit.services.decisionLog?.recordEnforcement(kit.paneDecisionSite(ctx, agent.adapter, agent.id), {
    decision: 'which_agent',
    enforcement: 'agent_dropped',
    chosen: agent.id,
    replacedWith: null,
  });
  return { agent: null, routing };
};

/** A program and a model that the mission may use. */
const fitPool = (
  pool: readonly string[],
  { adapter, model }: Pick<PaneChoice, 'adapter' | 'model'>,
  wish: PaneWish,
  clis: readonly CliInfo[],
): Pick<PaneChoice, 'adapter' | 'model'> => {
  const refusal = (message: string) => new ToolRefusal('MODEL_NOT_IN_POOL', message);
  const allowed = pool.join(', ');
  const onAdapter = pool.filter((id) => adapterOf(id) === adapter);
  if (onAdapter.includes(model)) return { adapter, model };
  if (onAdapter[0]) {
    if (!wish.model) return { adapter, model: onAdapter[0] };
    throw refusal(
      `Model "${model}" is outside the model pool released for this mission. Allowed models: ${allowed}. Retry pane_create passing one of them in the \`model\` arg.`,
    );
  }
  if (wish.model || wish.adapter) {
    throw refusal(
      `No model released for this mission runs on the "${adapter}" adapter. Allowed models: ${allowed}. Retry pane_create without \`adapter\` (or with the adapter of one of them) and with one of them in \`model\`, or omit both.`,
    );
  }
  const runnable = pool.flatMap((id) => {
    const option = findModelOption(id);
    return option && !unusable(option.adapter, clis) ? [option] : [];
  });
  const tier = findModelOption(model)?.tier;
  const replacement = runnable.find((option) => option.tier === tier) ?? runnable[0];
  if (replacement) return { adapter: replacement.adapter, model: replacement.id };
  throw refusal(
    `None of the models released for this mission (${allowed}) can run here: their CLIs are not usable on this machine. Ask the user (ask_user) to log in to one of them or to release another model.`,
  );
};

const adapterOf = (model: string | null): AdapterId | undefined => findModelOption(model)?.adapter;

/** At most 30 s old. Empty before the first detection, and for scripted panes, which need no program. */
const detectedClis = async ({ state }: ToolKit): Promise<readonly CliInfo[]> =>
  state.getSettings().defaultEngine === 'mock' ? [] : ((await state.models.clisFresh(false)) ?? []);

/** The program when it was found not to run. One that was never looked for is trusted. */
const unusable = (adapter: AdapterId, clis: readonly CliInfo[]): CliInfo | undefined =>
  adapter === 'shell' ? undefined : clis.find((cli) => cli.adapter === adapter && !isCliUsable(cli));

const adapterUnavailable = ({ adapter, installed, setupHint }: CliInfo, clis: readonly CliInfo[]): ToolRefusal => {
  const usable = usableAdapters(clis);
  const condition = installed ? `installed but not ready (${setupHint || 'needs setup'})` : 'not installed';
  return new ToolRefusal(
    'ADAPTER_UNAVAILABLE',
    `The "${adapter}" CLI is ${condition} on this machine. Usable adapters: ${usable.join(', ') || 'none'}.`,
    {
      usableAdapters: usable,
      hint: usable[0]
        ? `Retry pane_create with adapter=${usable[0]} (keep the same agentId — the role stays, only the provider changes) and a model of that adapter from harness_detect.`
        : 'No agent CLI is usable: ask the user (ask_user) to log in to Claude Code, Codex, Gemini CLI, Cursor CLI or Grok CLI.',
    },
  );
};

/** What routing reads about the work. */
const cardOnMission = (kit: ToolKit, ctx: ToolCallContext, { cardId, missionId }: PaneWish): RoutingFrame['card'] => {
  const card = kit.state.board.findBoardCard(cardId);
  if (card && card.missionId === kit.missionIdFor(ctx, missionId)) {
    const { id, title, description } = card;
    return { id, title, description };
  }
  throw new ToolRefusal(
    'CARD_NOT_ON_MISSION',
    `Card "${cardId}" is not on this mission's board. Pass the id of a card of this mission, or omit cardId.`,
  );
};
