/** The plan of a mission, its name, what it has cost, and its end. */
import { openBoardCards } from '@halvek/shared/domain/board';
import { missionStopped } from '@halvek/shared/domain/mission';
import { formatUsd } from '@halvek/shared/domain/pricing';
import { TaskStatus } from '@halvek/shared/domain/task';
import { cutText } from '@halvek/shared/values';
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { defineTool, fail } from '../tool.ts';

/** Open cards that a refused end names. */
const LISTED_CARDS = 10;

const noMission = (missionId: string) => fail('NO_MISSION', `Mission "${missionId}" does not exist.`);

/** What the user or the board have against the end of a mission. */
const refusalToFinish = (state: ToolKit['state'], missionId: string) => {
  const { boardColumns, boardCards } = state.get();
  const mission = state.missions.findMission(missionId);
  if (mission && missionStopped(mission)) {
    return fail('MISSION_PAUSED', `The mission is ${mission.status}, and stays so.`);
  }
  if (mission && !mission.skillReview && !mission.closeConfirmedAt) {
    return fail(
      'USER_CONFIRMATION_REQUIRED',
      'mission_finish refused: the user has not confirmed closing this mission. Deliver your result (user_notify), then call ask_user with closeMission:true, whether to close it or to continue, and KEEP THE MISSION OPEN, waiting for the answer. Call mission_finish only after the user has agreed to close it.',
    );
  }
  const open = openBoardCards(missionId, boardColumns, boardCards);
  if (open.length === 0) return null;
  const columns = new Map(boardColumns.map(({ id, title }) => [id, title]));
  const listed = open
    .slice(0, LISTED_CARDS)
    .map(({ title, columnId }) => `"${title}" (${columns.get(columnId) ?? columnId})`)
    .join(', ');
  const more = open.length > LISTED_CARDS ? ', …' : '';
  return fail(
    'OPEN_CARDS',
    `mission_finish refused: ${open.length} card(s) are still outside the done column — ${listed}${more}. There is NO force override. Either the work is pending (keep working, run QA, move each card to done when truly delivered) or a card is already delivered/obsolete (board_card_move it to the done column now, with a note saying why). If the user ordered an early stop, user_notify what remains open and leave the mission for the user to archive.`,
  );
};

export const missionTools = ({ state, guardMission }: ToolKit) => [
  defineTool({
    name: 'mission_plan_set',
    title: 'Set the mission plan',
    description:
      'Publishes the tasks of the mission, in order, in place of the earlier plan. Call it BEFORE you delegate anything: the plan is what the user follows.',
    input: z.object({
      missionId: z.string(),
      tasks: z.array(z.object({ title: z.string(), agentId: z.string().optional() })).min(1),
    }),
    handler({ missionId, tasks }, ctx) {
      guardMission(ctx, missionId);
      const plan = state.tasks.setMissionPlan(
        missionId,
        tasks.map(({ title }) => title),
      );
      return plan ? { ok: true, tasks: plan.map(({ id, title }) => ({ taskId: id, title })) } : noMission(missionId);
    },
  }),

  defineTool({
    name: 'mission_rename',
    title: 'Rename the mission',
    description:
      "Gives the mission a short name that tells it apart from others: 3 to 6 words, in the user's interface language, derived from the brief. Call it right after mission_plan_set.",
    input: z.object({ missionId: z.string(), name: z.string().min(1) }),
    handler({ missionId, name }, ctx) {
      guardMission(ctx, missionId);
      if (!name.trim()) return fail('INVALID_NAME', 'Name must not be empty or whitespace-only.');
      const mission = state.missions.renameMission(missionId, name);
      return mission ? { ok: true, name: mission.name } : noMission(missionId);
    },
  }),

  defineTool({
    name: 'mission_task_update',
    title: 'Update a task',
    description:
      'Sets the status of a task of the plan: running with the paneId when you delegate it, done or failed with the result when it ends.',
    input: z.object({
      taskId: z.string(),
      status: TaskStatus,
      result: z.string().optional(),
      paneId: z.string().optional(),
    }),
    handler({ taskId, status, result = null, paneId = null }, ctx) {
      const { tasks } = state.get();
      const task = tasks.find(({ id }) => id === taskId);
      if (!task) {
        const own = tasks.filter(({ missionId }) => ctx.missionId === null || missionId === ctx.missionId);
        const valid = own.map(({ id, title }) => `${id} ("${cutText(title, 40)}")`).join(', ') || 'none';
        return fail('NO_TASK', `Task "${taskId}" does not exist. Valid ids: ${valid}.`);
      }
      guardMission(ctx, task.missionId);
      state.tasks.updateTask(taskId, status, result, paneId);
      return { ok: true };
    },
  }),

  defineTool({
    name: 'mission_cost',
    title: 'Mission cost',
    description:
      'What the mission has cost so far, in dollars and tokens, and its ceiling. Read it before you open more panes.',
    input: z.object({ missionId: z.string() }),
    halvek: true,
    handler({ missionId }, ctx) {
      guardMission(ctx, missionId);
      const mission = state.missions.findMission(missionId);
      if (!mission) return noMission(missionId);
      const { usd, maxUsd, inputTokens, outputTokens } = mission;
      return { ok: true, usd, formatted: formatUsd(usd), maxUsd, inputTokens, outputTokens };
    },
  }),

  defineTool({
    name: 'mission_finish',
    title: 'Finish the mission',
    description:
      'Closes the mission with a summary for the user. Refused with USER_CONFIRMATION_REQUIRED until the user has confirmed closing it (ask_user with closeMission), with OPEN_CARDS while a card lies outside the done column, and with NOT_MERGED while the project lacks work of its branch. There is NO override for open cards: move a card that is delivered or obsolete to the done column, with a note that says why. When the user orders an early stop, report what remains with user_notify and leave the mission for the user to archive.',
    input: z.object({
      missionId: z.string(),
      summary: z.string(),
      leaveBranch: z
        .boolean()
        .optional()
        .describe("true when the mission's branch is to stay unmerged; name it in the summary"),
    }),
    destructive: true,
    async handler({ missionId, summary, leaveBranch = false }, ctx) {
      guardMission(ctx, missionId);
      const early = refusalToFinish(state, missionId);
      if (early) return early;
      const exists = state.missions.findMission(missionId) !== undefined;
      const unmerged = exists && (await state.missions.unmergedBranch(missionId));
      if (unmerged && !leaveBranch) {
        return fail(
          'NOT_MERGED',
          `mission_finish refused: the project does not have all work of the branch "${unmerged}" yet. Bring it back with git_merge, then call mission_finish again. Only when the user wants the branch left as it is, or git_merge was refused because of the user's own changes, call again with leaveBranch:true and name the branch in the summary.`,
        );
      }
      const lacking = unmerged && (await state.missions.workBesideBranch(missionId));
      if (lacking) {
        return fail(
          'NOT_MERGED',
          `mission_finish refused: the branch "${unmerged}" does not have all of the work itself. ${lacking}`,
        );
      }
      // Git may take a while, in which the user can have written that there is more to do, or stopped the mission.
      const late = refusalToFinish(state, missionId);
      if (late) return late;
      const finished = state.missions.finishMissionWithSummary(missionId, summary);
      return finished ? { ok: true, usd: finished.usd } : fail('NO_MISSION', 'Mission does not exist.');
    },
  }),
];
