/** Hands an executor its work, with what it should know before. */
import { existsSync } from 'node:fs';
import type { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { BOARD_GATES, gateOf } from '@halvek/shared/domain/boardGate';
import { columnRole } from '@halvek/shared/domain/columnRole';
import { BriefingSectionId, BriefingTask } from '@halvek/shared/domain/contextEngine/briefing';
import { missionStopped } from '@halvek/shared/domain/mission';
import { paneContextLimitFor } from '@halvek/shared/domain/modelCatalog';
import { isPersonsOwn, type Pane } from '@halvek/shared/domain/pane';
import { withoutDefaults } from '@halvek/shared/schema';
import { definedOnly } from '@halvek/shared/values';
import { z } from 'zod';
import { agentById } from '../../catalogue/agents.ts';
import { findingsOn } from '../kit/findings.ts';
import type { ToolKit } from '../kit/index.ts';
import { describePending, UserAsked } from '../kit/panes.ts';
import type { AgentEvolution } from '../kit/services.ts';
import { defineTool, fail, type ToolCallContext } from '../tool.ts';
import type { ContextEngineForTools } from './contextPorts.ts';

const Prompt = z.object({
  paneId: z.string(),
  prompt: z.string(),
  interrupt: z.boolean().optional().describe('true breaks off what the pane does now, so that it reads this at once'),
  userAsked: UserAsked,
});

export const TaskWish = z
  .object(withoutDefaults(BriefingTask.shape))
  .partial()
  .describe("Overrides the card's title and description as the TASK section");

/** What a briefing takes for the task: what was found on the card, and the card itself or what the maestro says instead. */
export const taskOf = (
  card: BoardCard | undefined,
  columns: readonly BoardColumn[],
  wish?: z.infer<typeof TaskWish>,
): BriefingTask => {
  const { title = card?.title ?? '', description = card?.description ?? '', acceptance = [], files = [] } = wish ?? {};
  const found = card ? findingsOn(card, columns) : '';
  return { title, description: [found, description].filter(Boolean).join('\n\n'), acceptance, files };
};

const BriefingWish = z.object({
  cardId: z.string(),
  budgetTokens: z.int().optional(),
  include: z
    .array(BriefingSectionId)
    .optional()
    .describe('Kept also where the budget is short; no others are left out'),
  exclude: z.array(BriefingSectionId).optional(),
  handoffFromPaneId: z.string().optional(),
  task: TaskWish.optional(),
});
type BriefingWish = z.infer<typeof BriefingWish>;

const BriefedPrompt = Prompt.extend({ briefing: BriefingWish.optional() });
type BriefedPrompt = z.infer<typeof BriefedPrompt>;

export const paneSendTool = (kit: ToolKit) => {
  const { state, services, engine } = kit;
  const input: z.ZodType<BriefedPrompt> = kit.contextAtStart ? BriefedPrompt : Prompt;
  /** Panes that know their role. */
  const introduced = new Set<string>();
  const send = async (request: BriefedPrompt, ctx: ToolCallContext) => {
    const { paneId, prompt, interrupt, userAsked, briefing: wish } = request;
    const pane = kit.guardPane(ctx, paneId, { writes: true, userAsked });
    const { contextTokens } = pane.metrics;
    const limit = paneContextLimitFor(pane.model, state.getSettings().paneContextLimit, state.get().modelWindows);
    // The person's own is not the maestro's to replace, and gets only what they have asked for.
    if (limit !== null && contextTokens > limit && !isPersonsOwn(pane)) {
      const refusal = fail(
        'PANE_CONTEXT_EXHAUSTED',
        `Pane "${paneId}" is carrying ${contextTokens} tokens of context, over the ${limit} limit. Every turn re-reads all of it, so this pane is now the most expensive way to do the work. Close it with pane_close and open a fresh pane for this task, putting what the executor needs into the new prompt.`,
      );
      return { ...refusal, contextTokens, limit };
    }

    // The user may clean up after a mission, and then reopen it. Claude Code would run its commands in their home folder.
    if (state.missions.findMission(ctx.missionId)?.worktree && !existsSync(pane.cwd)) {
      return fail(
        'NO_BRANCH',
        `The pane was given nothing: its folder, ${pane.cwd}, is not there. Call git_worktree_create again with the mission's branch: it makes the folder anew, with all that was committed. Then send again, or open another pane if the branch has no such folder any more.`,
      );
    }

    const { text, ...compiled } = wish && engine ? await brief(kit, engine, ctx, pane, wish, interrupt) : { text: '' };
    const overlay = await overlayFor(services.evolution?.(), paneId);
    const role = introduced.has(paneId) ? [] : await roleOfChecker(kit, pane, overlay?.hasRole ?? false);
    const background = [...role, overlay?.text, text].filter(Boolean).join('\n\n');
    // It may be paused or stopped while the prompt is put together, and while it is on its way.
    const missionId = ctx.missionId ?? pane.missionId; // a pane of the user's own has none
    const mission = state.missions.findMission(missionId);
    const refusalOfMission = () =>
      mission && missionStopped(mission)
        ? fail('MISSION_PAUSED', `The mission is ${mission.status}, so the pane was given nothing.`)
        : undefined;
    const options = { mayBegin: () => !refusalOfMission(), ...(background && { background }) };
    const onTaken = () => {
      introduced.add(paneId);
      kit.news.works(pane, ctx.missionId);
      void Promise.try(() => overlay?.commit()).catch((error) =>
        console.error('[evolution] profile delivery not recorded:', error),
      );
      state.evolutionFeed.noteMaestroPaneMessage(paneId);
    };
    const refused = refusalOfMission();
    if (refused) return refused;
    kit.news.willWork(paneId, wish?.cardId);
    const isAtOnce = interrupt || missionId === null; // without a mission, nobody would hear of a prompt lost in line
    const delivery = isAtOnce
      ? await state.panes.sendToPane(paneId, prompt, { ...options, mayInterrupt: interrupt === true })
      : await state.panes.sendInTurn({ paneId, missionId }, prompt, options, onTaken);
    if (isAtOnce && delivery === 'taken') onTaken();
    if (delivery === 'taken') return { ok: true, sent: true, ...compiled };
    if (typeof delivery === 'object') {
      const hint =
        'The pane is working. It gets this prompt when it has finished what was sent before: do not send it again.';
      return { ok: true, sent: false, placeInLine: delivery.place, hint, ...compiled };
    }
    const pending = state.panes.pendingPrompt(paneId);
    if (delivery === 'takenBack') {
      const why = state.panes.whyRefused(paneId);
      return fail(
        'PANE_BUSY',
        `The agent did not take the prompt${why ? `: ${why}` : ''}. Look at its screen with pane_read, then send again.`,
      );
    }
    if (!pending) return refusalOfMission() ?? fail('PANE_BUSY', 'Pane busy; wait with pane_wait before sending.');
    const shown = describePending(pending);
    kit.news.seesQuestion(paneId);
    const refusal = fail(
      'PANE_WAITING',
      pending.kind === 'password'
        ? 'The executor is blocked on a password prompt; the user types it in the UI. Wait with pane_wait and send again afterwards.'
        : `The executor is blocked on a question and did not receive the prompt: "${shown.question}". Answer with pane_answer and send again.`,
    );
    return { ...refusal, ...shown };
  };

  return defineTool({
    name: 'pane_send',
    title: 'Send a prompt to a pane',
    description: `Hands the pane a prompt, without blocking: wait with pane_wait or pane_wait_any. A pane that works finishes first: the prompt waits in line, and \`placeInLine\` says where. A pane whose context is exhausted refuses new work with PANE_CONTEXT_EXHAUSTED: close it and open a fresh one.${
      kit.contextAtStart
        ? " With briefing: { cardId } the app compiles and prepends the executor's starting context (prior art, related files, conventions, pitfalls, board protocol), so write only the task and its acceptance criteria. A card without an owner becomes this pane's; so does one that a checker has done with, which goes back into development: leave the briefing out of a mere question."
        : ''
    }`,
    input,
    destructive: true,
    handler: (request, ctx) => kit.news.whileSending(request.paneId, () => send(request, ctx)),
  });
};

/** Who checks others' work does not follow the maestro's orders alone. It gets the skills that its role stands on. */
const roleOfChecker = async ({ state }: ToolKit, { id: paneId, agentId }: Pane, knowsRole: boolean) => {
  const agent = agentId && gateOf(agentId) && agentById(agentId);
  if (!agent) return [];
  const named = agent.skills.filter((skillId) => agent.systemPrompt.includes(skillId));
  const skills = named.map(async (skillId) => {
    try {
      return `The ${skillId} skill: ${await state.workspaces.attachSkillToPane(paneId, skillId)}/SKILL.md`;
    } catch (error) {
      console.error(`[skills] "${skillId}" was not copied to pane ${paneId}:`, error);
      return `The ${skillId} skill is not installed here: do without it.`;
    }
  });
  return [...(knowsRole ? [] : [agent.systemPrompt]), ...(await Promise.all(skills))];
};

/** A card that was delivered before its checker's pane was opened still belongs to its developer. */
const waitsFor = ({ state }: ToolKit, card: BoardCard, agentId: string | null) => {
  const gate = gateOf(agentId);
  const column = state.get().boardColumns.find(({ id }) => id === card.columnId);
  if (!gate || !column || columnRole(column) !== BOARD_GATES[gate].waitRole) return false;
  return state.board.waitsForChecker(card, column);
};

/** The maestro sends a card to a developer whose checker has done with it, such as for a new wish of the person's. */
const goesBack = (
  { state, news }: ToolKit,
  { missionId, assigneePaneId, columnId }: BoardCard,
  { id: paneId, agentId }: Pane,
) => {
  if (assigneePaneId === null || gateOf(agentId) || !state.board.isGatePane(missionId, assigneePaneId)) return false;
  if (['asks', 'ended'].includes(news.standing(paneId))) return false; // it will not get the prompt
  const column = state.get().boardColumns.find(({ id }) => id === columnId);
  const hasVerdict = column !== undefined && ['done', 'bug'].includes(columnRole(column) ?? '');
  return hasVerdict || !['works', 'asks'].includes(news.standing(assigneePaneId));
};

/** Compiles and keeps the briefing. Without one the prompt goes alone, and the maestro is told why. */
const brief = async (
  kit: ToolKit,
  engine: ContextEngineForTools,
  ctx: ToolCallContext,
  pane: Pane,
  { cardId, task, ...wish }: BriefingWish,
  interrupt = false,
) => {
  const { id: paneId, label, agentId, adapter, model } = pane;
  try {
    const { missionId } = ctx;
    const { id: workspaceId } = workspaceOf(kit, ctx);
    if (missionId === null) throw new Error('the caller has no mission identity — briefing needs one');
    const card = kit.state.board.findBoardCard(cardId);
    if (card?.missionId !== missionId) throw new Error(`card "${cardId}" is not on this mission's board`);
    // An agent can move and write on its own cards only.
    const { board } = kit.state;
    const actor = kit.boardActor(ctx);
    if (card.assigneePaneId === null) {
      board.boardCardUpdate(cardId, { assigneePaneId: paneId }, actor);
    } else if (goesBack(kit, card, pane)) {
      board.requireBoardAssignee(missionId, paneId); // else it would be moved, but not handed over
      // Where it lies, it would pass for checked while it changes.
      const isDev = (column: BoardColumn) => column.missionId === missionId && columnRole(column) === 'dev';
      const column = kit.state.get().boardColumns.find(isDev);
      if (column) board.boardCardMove(cardId, column.id, undefined, actor);
      board.boardCardUpdate(cardId, { assigneePaneId: paneId }, actor);
    } else if (waitsFor(kit, card, agentId)) {
      board.boardCardRecover(cardId, paneId, `taken over by ${label}, which checks it`, false);
    }
    const live = await kit.liveContextFor(ctx);
    if (!live) throw new Error('live mission context is unavailable right now');

    const asked = taskOf(card, kit.state.get().boardColumns, task);
    const images = await kit.services.imagesSection?.(asked);
    const briefing = engine.compiler.compile(
      {
        budgetTokens: engine.settings.briefingBudgetTokens,
        ...definedOnly(wish),
        workspaceId,
        missionId,
        cardId,
        paneId,
        task: asked,
        adapter,
        model,
        pinnedFactIds: [],
      },
      live,
      { images },
    );
    // Its program may show the agent the prompt that was broken off beside this one.
    const replaced = interrupt && engine.store.latestBriefingForPane?.(paneId)?.request.cardId === cardId;
    engine.store.saveBriefing({ ...briefing, paneId });
    const { id, tokensEstimate, warnings } = briefing;
    const text = (replaced ? 'This replaces the earlier briefing on your card.\n\n' : '') + briefing.text;
    return { text, briefing: { id, tokensEstimate, warnings } };
  } catch (error) {
    return { text: '', briefingError: { code: 'BRIEFING_COMPILE_FAILED', message: (error as Error).message } };
  }
};

const workspaceOf = (kit: ToolKit, ctx: ToolCallContext) => {
  try {
    return kit.workspaceFor(ctx);
  } catch {
    throw new Error('no active workspace to compile the briefing from');
  }
};

const overlayFor = async (evolution: AgentEvolution | null | undefined, paneId: string) => {
  try {
    return await evolution?.overlayForPane(paneId);
  } catch (error) {
    console.error('[evolution] profile delivery skipped:', error);
    return null;
  }
};
