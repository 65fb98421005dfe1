/** What a new maestro is told about the work of the one before. */
import { type BoardCard, type BoardColumn, openBoardCards } from '@halvek/shared/domain/board';
import type { Mission } from '@halvek/shared/domain/mission';
import { isWorking, type Pane } from '@halvek/shared/domain/pane';
import type { Task } from '@halvek/shared/domain/task';
import { cutText } from '@halvek/shared/values';
import { openQuestions } from '../board/questions.ts';
import type { InboxEntry } from '../inbox/entry.ts';

const KEEP_PLAN = 'Existing plan (do NOT call mission_plan_set again; use mission_task_update on the ids below):';
const GO_ON = 'Do not redo done tasks: check the real state with git_status/git_diff and continue.';

const doneLine = ({ id, title }: Task) => `  ✓ done: ${id} — ${title}`;
const openLine = ({ id, status, title }: Task) => `  ○ ${status}: ${id} — ${title}`;
const worktreeLine = ({ worktree }: Pick<Mission, 'worktree'>) =>
  worktree ? `Mission worktree: ${worktree} (already exists; do not recreate it).` : '';

const inOrder = (tasks: readonly Task[]) => tasks.toSorted((a, b) => a.order - b.order);
const lines = (...parts: string[]) => parts.filter(Boolean).join('\n');

/** With what waits for its turn: the mission's next maestro must not send that again. */
type Executor = Pane & { promptsInLine?: number };

export interface Stop {
  /** The mission had stopped because its budget was spent. */
  budget?: boolean;
  /** What the user has written, and no maestro has read yet. */
  userMessage?: string | undefined;
  /** It had ended, and goes on only because of that message. */
  isReopened?: boolean;
  /** Nothing was stopped: the same maestro begins its next turn, without knowing of the last one. */
  isNextTurn?: boolean;
  /** The branch that is still to be merged, when nothing else is left. */
  unmerged?: string | null;
  /** The executors that have outlived the maestro: a second one on the same work would spoil both. */
  executors?: readonly Executor[];
}

const reason = ({ budget, isReopened, isNextTurn }: Stop) => {
  if (isNextTurn) return 'YOUR NEXT TURN — this is still your mission: what you did in your earlier turns stands.';
  if (isReopened) {
    return 'MISSION REOPENED — the mission had been closed and the user just sent a new message. Continue from the current board, plan and notes; do NOT re-plan from scratch. Do not close the mission again without asking the user (ask_user closeMission:true).';
  }
  return budget
    ? 'MISSION RESUME — the mission was paused because it hit its cost budget; the user just raised the cap. Continue exactly from where you stopped, do not re-plan from scratch.'
    : 'MISSION RESUME — the previous process was interrupted.';
};

const header = (stop: Stop) =>
  lines(reason(stop), stop.userMessage === undefined ? '' : `User message: ${stop.userMessage}`);

const workLine = ({ budget, executors = [], isNextTurn, unmerged }: Stop) => {
  if (unmerged) {
    return `Every task and card is done, but the branch "${unmerged}" is NOT merged yet. That is what is left: review it with git_diff, and bring it back with git_merge.`;
  }
  if (isNextTurn) return '';
  if (budget) {
    return 'Executor panes from before were only interrupted (not closed): their worktrees and board cards are intact. Check the board, then re-dispatch to the existing panes (or create new ones) for the pending cards.';
  }
  return executors.length > 0
    ? 'Wait for the executors below that work. An idle one has ended its turn, or was interrupted in it: see by its card, its report or pane_read how far it came. Then tell it to go on, or give it a pending task, before you create new executors.'
    : 'The old panes died with the process — create new executors for the pending tasks.';
};

/** Some CLIs can't go on with their session once the app was closed. One that works has new work already. */
const hasForgotten = ({ status, metrics, usageBase, resumedUsage }: Pane) =>
  metrics.requests > 0 && metrics.requests === usageBase?.requests && !resumedUsage && !isWorking(status);
const FORGOTTEN =
  ' — its program began anew and remembers nothing: give it its open card again, with briefing, and say how far it came';

const openPanes = (executors: readonly Executor[] = []) =>
  lines(
    executors.length > 0 ? 'Open executor panes:' : '',
    ...executors.map((pane) => {
      const { id, label, agentId, adapter, status, promptsInLine = 0 } = pane;
      return [
        `  ● pane ${id} — ${label} (${agentId ?? adapter}, ${status})`,
        promptsInLine > 0 ? ` — ${promptsInLine} prompt(s) of yours wait in its line: do not send them again` : '',
        hasForgotten(pane) ? FORGOTTEN : '',
      ].join('');
    }),
  );

/** `tasks` are the mission's own. */
export const resumeText = (mission: Pick<Mission, 'worktree'>, tasks: readonly Task[], stop: Stop = {}): string => {
  if (tasks.length === 0) {
    const isWorthAWord =
      mission.worktree || stop.budget || stop.isNextTurn || stop.userMessage !== undefined || stop.executors?.length;
    return isWorthAWord ? lines(header(stop), worktreeLine(mission), openPanes(stop.executors)) : '';
  }
  const ordered = inOrder(tasks);
  return lines(
    header(stop),
    KEEP_PLAN,
    ...ordered.filter(({ status }) => status === 'done').map(doneLine),
    ...ordered.filter(({ status }) => status !== 'done').map(openLine),
    worktreeLine(mission),
    workLine(stop),
    openPanes(stop.executors),
    stop.isNextTurn ? '' : GO_ON,
  );
};

/** With the ids, without which the next maestro would have to read the whole board first. Empty when no card is open. */
export const openCardsText = (
  missionId: string,
  { boardColumns, boardCards }: Pick<Work, 'boardColumns' | 'boardCards'>,
  executors: readonly Pane[],
): string => {
  const cards = openBoardCards(missionId, boardColumns, boardCards);
  if (cards.length === 0) return '';
  const columns = boardColumns.filter((column) => column.missionId === missionId).toSorted((a, b) => a.order - b.order);
  const placeOf = ({ columnId, assigneePaneId }: BoardCard) => [
    ...columns.filter(({ id }) => id === columnId).map(({ title }) => title),
    ...executors.filter(({ id }) => id === assigneePaneId).map(({ label }) => label),
  ];
  return lines(
    'Open cards:',
    ...cards.flatMap((card) => [
      `  ▪ card ${card.id} — ${card.title} (${placeOf(card).join(', ')})`,
      ...openQuestions(card).map(
        ({ text }) => `    ? asked the user, whose answer may stand among their messages: ${text}`,
      ),
    ]),
    `Column ids: ${columns.map(({ id, title }) => `"${title}" ${id}`).join(', ')}.`,
  );
};

const MOST_READ_REPORTS = 5;
const REPORT_LENGTH = 300;

/** The maestro before may have ended before it could act on what it had read last, unless it had finished its work. */
export const reportsText = (reports: readonly InboxEntry[], hadFinished: boolean): string => {
  const unread = reports.filter(({ read }) => !read).length;
  const read = hadFinished ? [] : reports.filter((report) => report.read).slice(-MOST_READ_REPORTS);
  const short = (text: string) => (text.length > REPORT_LENGTH ? `${cutText(text, REPORT_LENGTH)}…` : text);
  return lines(
    unread > 0 ? `${unread} report(s) wait for you, which no maestro has read yet: pane_wait_any brings them.` : '',
    read.length > 0
      ? 'The last reports that the maestro before you has read, and may not have acted on (whole in mission_inbox with unreadOnly:false):'
      : '',
    ...read.map(
      ({ paneLabel, status, summary, needsDecision }) =>
        `  ${paneLabel}, ${status}: ${short(summary)}${needsDecision ? ` — You have to decide: ${needsDecision}` : ''}`,
    ),
  );
};

/** Whether the pane is an executor that can still work. */
export const executorPaneAlive = (pane: Pick<Pane, 'engine' | 'closedAt' | 'status'> | undefined): boolean =>
  pane !== undefined &&
  pane.engine !== 'maestro' &&
  pane.closedAt === null &&
  pane.status !== 'done' &&
  pane.status !== 'error';

interface Work {
  /** Those that can still work for the mission. Of the rest, it may hold other missions' too. */
  panes: readonly Pane[];
  tasks: readonly Task[];
  boardColumns: readonly BoardColumn[];
  boardCards: readonly BoardCard[];
}

/** After the death of the maestro alone: the new one takes the living executors over. */
export const externalKillText = (mission: Pick<Mission, 'id' | 'worktree'>, work: Work, code: number): string => {
  const { panes: alive } = work;
  const ofMission = ({ missionId }: { missionId: string | null }) => missionId === mission.id;
  const tasks = inOrder(work.tasks.filter(ofMission));
  const cards = openBoardCards(mission.id, work.boardColumns, work.boardCards);

  const paneLine = ({ id, label, adapter, status }: Pane) =>
    [
      `  ● pane ${id} — ${label} (${adapter}, ${status})`,
      ...tasks
        .filter((task) => task.assignedPaneId === id && task.status !== 'done')
        .map((task) => `task ${task.id} "${task.title}" [${task.status}]`),
      ...cards.filter((card) => card.assigneePaneId === id).map((card) => `card ${card.id} "${card.title}"`),
    ].join(' — ');

  return lines(
    `MISSION RESUME — only the previous MAESTRO process was killed from outside (signal, exit code ${code}); the app restarted you automatically. The executor panes were NOT affected.`,
    alive.length > 0
      ? 'These executor panes are ALIVE and still working. Do NOT create new executors for their tasks or cards — re-attach to them: call pane_list and board_read, then keep waiting with pane_wait_any on these pane ids:'
      : 'No executor pane of this mission is alive.',
    ...alive.map(paneLine),
    tasks.length > 0 ? KEEP_PLAN : '',
    ...tasks.map((task) => (task.status === 'done' ? doneLine(task) : openLine(task))),
    worktreeLine(mission),
    tasks.some(({ status, assignedPaneId }) => status === 'pending' && !alive.some(({ id }) => id === assignedPaneId))
      ? 'Only the pending tasks that have no live pane above need a new executor.'
      : '',
    GO_ON,
  );
};
