/** The context engine prepares executors, checks plans and gives a maestro with a full context a fresh start. */
import { AdapterId } from '@halvek/shared/domain/adapter';
import { BriefingRequest, PlanCheckTask } from '@halvek/shared/domain/contextEngine/briefing';
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { requireMission } from '../kit/projectContext.ts';
import { defineTool, fail } from '../tool.ts';
import { taskOf, TaskWish } from './paneSend.ts';

/** One result must not flood the maestro's context. */
const PLAN_CHECK_CHARS = 6000;
const FILES_PER_TASK = 12;

export const contextPlanningTools = (kit: ToolKit) => [
  defineTool({
    name: 'context_briefing_compile',
    title: 'Preview/compile a briefing',
    description:
      'Compiles a briefing as the briefing argument of pane_send does, without sending anything: to preview one or tune it by hand (include, exclude, budgetTokens) before you pass the same shape to pane_send.',
    input: BriefingRequest.omit({ workspaceId: true, missionId: true }).extend({
      budgetTokens: z.int().optional(),
      task: TaskWish.optional(),
      adapter: AdapterId.default('claude').describe('Whose tokens the size is estimated in'),
    }),
    async handler({ budgetTokens, task, ...request }, ctx) {
      const engine = kit.contextGuard();
      const { id: workspaceId } = kit.workspaceFor(ctx);
      const missionId = requireMission(ctx, 'context_briefing_compile');
      const { cardId, handoffFromPaneId } = request;
      const { boardCards, boardColumns, panes } = kit.state.get();
      const card = boardCards.find(({ id, missionId: owner }) => id === cardId && owner === missionId);
      if (cardId && !card) {
        return fail(
          'NO_CARD',
          `Card "${cardId}" is not on this mission's board — call board_read to see the valid ids.`,
        );
      }
      const asked = taskOf(card, boardColumns, task);
      if (!asked.title) return fail('NO_TASK', 'Name the card by cardId, or the task by task.title.');
      // A pane that is closed is known by the cards that it had.
      const isOfMission = () =>
        panes.some((pane) => pane.id === handoffFromPaneId && pane.missionId === missionId) ||
        engine.store
          .listEpisodes({ workspaceId, missionId, limit: 500 })
          .some(({ assigneePaneId }) => assigneePaneId === handoffFromPaneId);
      if (handoffFromPaneId && !isOfMission()) {
        return fail(
          'NO_PANE',
          `"${handoffFromPaneId}" is not a pane of this mission — call pane_list or board_read to find the right one.`,
        );
      }
      const live = await kit.liveContextFor(ctx);
      if (!live) {
        return fail(
          'CONTEXT_DEGRADED',
          "Live mission context is unavailable right now — use the app's existing flow to brief the pane instead.",
        );
      }
      const budget = budgetTokens ?? engine.settings.briefingBudgetTokens;
      const briefing = engine.compiler.compile(
        { ...request, task: asked, workspaceId, missionId, budgetTokens: budget },
        live,
      );
      return { ok: true, briefing };
    },
  }),

  defineTool({
    name: 'context_plan_check',
    title: 'Check a plan for file collisions and cost priors',
    description:
      'Checks planned tasks for files that two of them change (these tasks must run one after the other), and for what similar tasks have cost (and suggests a split when their context peak was over the pane limit). Name the files that each task will change, as far as you know them: tasks without files are not compared. Call it once, after mission_plan_set and before the first parallel dispatch.',
    input: z.object({ tasks: z.array(PlanCheckTask).min(1).max(30) }),
    async handler({ tasks }, ctx) {
      const engine = kit.contextGuard();
      const { id: workspaceId } = kit.workspaceFor(ctx);
      const missionId = requireMission(ctx, 'context_plan_check');
      const live = await kit.liveContextFor(ctx);
      if (!live) {
        return fail(
          'CONTEXT_DEGRADED',
          'Live mission context is unavailable right now — use mission_plan_set without a check and proceed as before.',
        );
      }
      const checked = engine.decisions.planCheck({ workspaceId, missionId, tasks }, live);
      const { conflicts, priors, warnings } = checked;
      const predictedFiles = checked.predictedFiles.map(({ taskId, files }) => ({
        taskId,
        files: files.slice(0, FILES_PER_TASK),
      }));
      const result = { ok: true, predictedFiles, conflicts, priors, warnings };
      while (JSON.stringify(result).length > PLAN_CHECK_CHARS && predictedFiles.some(({ files }) => files.length > 0)) {
        for (const { files } of predictedFiles) files.pop();
      }
      return result;
    },
  }),

  defineTool({
    name: 'maestro_yield',
    title: 'Hand the mission to a fresh maestro',
    description:
      'Ends the CONTEXT RECYCLE protocol: restarts you from a compiled brief (board, plan, mission notes, live panes), while the running executor panes are untouched. Anything that is not on the board yet must be appended to "mission:notes" with context_block_append BEFORE this call, or it is lost.',
    input: z.object({ reason: text(300).optional() }),
    destructive: true,
    async handler({ reason }, ctx) {
      kit.contextGuard();
      const result = await kit.state.contextFeed.recycleMaestro(requireMission(ctx, 'maestro_yield'), reason);
      return result.ok ? { ok: true, restarting: true, briefTokens: result.briefTokens } : result;
    },
  }),

  defineTool({
    name: 'context_briefing_read',
    title: "Re-read this pane's briefing",
    description:
      'Returns the compiled briefing that this pane was started with, verbatim: to check the task and its acceptance criteria again without asking the maestro.',
    input: z.object({}),
    callers: 'pilot',
    handler(_args, { paneId }) {
      const engine = kit.contextGuard();
      if (paneId === null) {
        return fail(
          'EXECUTOR_ONLY',
          'context_briefing_read is for executor panes — the maestro calls context_briefing_compile instead.',
        );
      }
      const briefing = engine.store.latestBriefingForPane?.(paneId);
      if (!briefing) {
        return fail(
          'NOT_FOUND',
          'You were started without a compiled briefing — ask the maestro with agent_report if you lack context.',
        );
      }
      const { text: words, createdAt, request } = briefing;
      return { ok: true, briefing: { text: words, createdAt, cardId: request.cardId ?? null } };
    },
  }),
];
