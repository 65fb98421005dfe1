import { openBoardCards } from '@halvek/shared/domain/board';
import { MISSION_ENDED, type Mission, missionResumable, missionStoppedByBudget } from '@halvek/shared/domain/mission';
import type { Task } from '@halvek/shared/domain/task';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import type { StateContext } from '../core/context.ts';
import { unmergedBranch, workBesideBranch } from './branch.ts';
import { conversationText, remember } from './conversation.ts';
import type { MissionResume } from './index.ts';
import { hasAskedFor } from './personsWords.ts';
import {
  executorPaneAlive,
  externalKillText,
  openCardsText,
  reportsText,
  resumeText,
  type Stop,
} from './resumeText.ts';

type Uses =
  | 'contextEngine'
  | 'inbox'
  | 'maestroPanes'
  | 'maestros'
  | 'missionLists'
  | 'missions'
  | 'panes'
  | 'skillReview'
  | 'tasks'
  | 'workspaces';

const ASK_AGAIN =
  'What the user was asked outside the board and has not answered is no longer shown to them: ask again with ask_user if you still need to know. What you asked them to do, they may have done: look first.';

/** The one way by which a stopped or closed mission runs again. */
export const createResume = ({ state, store, now }: StateContext<Uses>): MissionResume => {
  const tasksOf = (missionId: string) => store.snapshot.tasks.filter((task) => task.missionId === missionId);

  /** Work that ended with the old run has to be done again. */
  const reopenTasks = (missionId: string, executorsLive: boolean) => {
    const goesOn = ({ status, assignedPaneId }: Task) =>
      executorsLive && status !== 'failed' && executorPaneAlive(state.panes.findPane(assignedPaneId));
    for (const task of tasksOf(missionId)) {
      if (task.status === 'pending' || task.status === 'done' || goesOn(task)) continue;
      task.status = 'pending';
      task.result = null;
      state.tasks.taskChanged(task);
    }
  };

  const isComplete = (missionId: string) => {
    const { boardColumns, boardCards } = store.snapshot;
    const tasks = tasksOf(missionId);
    const isDelivered = tasks.length > 0 && tasks.every(({ status }) => status === 'done');
    return isDelivered && openBoardCards(missionId, boardColumns, boardCards).length === 0;
  };

  /** Whether somebody has said what the last maestro may not have answered, although its board is done. */
  const isUnanswered = ({ id, closeConfirmedAt }: Mission) => {
    const last = state.missionLists.getMissionTalk(id).at(-1);
    const reports = state.inbox.inboxUnread(id);
    return (
      (closeConfirmedAt === null && last !== undefined && last.from !== 'maestro') ||
      reports.some(({ status, needsDecision }) => needsDecision || status === 'blocked' || status === 'failed')
    );
  };

  /** Ends a mission of which nothing is left to do; false when something is. */
  const closeWithoutMaestro = async (mission: Mission) => {
    const { id, status } = mission;
    const isToClose = () => mission.unheard.length === 0 && isComplete(id) && !isUnanswered(mission);
    if (!isToClose() || (await state.missions.unmergedBranch(id))) return false;
    if (mission.status !== status) return true; // somebody was quicker
    if (!isToClose()) return false;
    mission.abortedByBudget = false;
    state.skillReview.reopenFailedSkillReview(mission); // it ends well with its mission
    state.missions.finishMission(id);
    return true;
  };

  const executorsOf = (missionId: string) =>
    store.snapshot.panes
      .filter(executorPaneAlive)
      .map((pane) => ({ ...pane, promptsInLine: state.panes.waitingPrompts(pane.id, missionId) }))
      .filter((pane) => state.maestros.news.worksFor(pane, missionId) || pane.promptsInLine > 0); // or the person's own

  const join = (...parts: (string | undefined)[]) => parts.filter(Boolean).join('\n');

  const standingOf = (mission: Mission, stop: Stop) => {
    const executors = executorsOf(mission.id);
    return join(
      resumeText(mission, tasksOf(mission.id), { ...stop, executors }),
      openCardsText(mission.id, store.snapshot, executors),
    );
  };

  /** What only the maestros before know. `next` is told beside it. */
  const memoryOf = ({ id, workspaceId }: Mission, next: string | undefined) =>
    join(
      conversationText(state.missionLists.getMissionTalk(id), next),
      state.contextEngine?.recycle.notes(workspaceId, id),
    );

  const resumeContext: MissionResume['resumeContext'] = (missionId, budget = false, userMessage) =>
    join(
      standingOf(state.missions.requireMission(missionId), {
        budget,
        userMessage,
        isReopened: userMessage !== undefined,
      }),
      conversationText(state.missionLists.getMissionTalk(missionId), userMessage),
    );

  const externalKillResumeContext = (missionId: string, code: number) =>
    externalKillText(
      state.missions.requireMission(missionId),
      { ...store.snapshot, panes: executorsOf(missionId) },
      code,
    );

  const keepUnheard: MissionResume['keepUnheard'] = (missionId, messages) => {
    const mission = state.missions.findMission(missionId);
    if (!mission || messages.length === 0) return;
    mission.unheard = [...mission.unheard, ...messages];
    state.missions.missionChanged(mission);
  };

  const rememberSaid: MissionResume['rememberSaid'] = (missionId, from, text, options) => {
    try {
      const said = state.missionLists.getMissionTalk(missionId);
      state.missionLists.putMissionTalk(missionId, remember(said, { from, text, at: now(), ...options }));
    } catch (error) {
      console.error(`[maestro] the next maestro of mission ${missionId} won't know what was said:`, error);
    }
  };

  const resumeMission: MissionResume['resumeMission'] = async (missionId, { userMessage, externalKill } = {}) => {
    const mission = state.missions.requireMission(missionId);
    const { boardColumns, boardCards } = store.snapshot;
    const hasMessage = userMessage !== undefined || mission.unheard.length > 0;
    const isResumable = userMessage === undefined && missionResumable(mission, boardColumns, boardCards);
    const mayReopen = hasMessage && (mission.status === 'paused' || state.missions.missionReopenable(missionId));
    if (!isResumable && !mayReopen) return mission;
    if (!externalKill && state.missions.reopenBlockedByBudget(missionId)) {
      if (userMessage === undefined && (await closeWithoutMaestro(mission))) return mission;
      // Its maestro would be paid for reading all of this, and stopped right after.
      throw new SaasBridgeError(409, 'BUDGET_EXCEEDED', state.missions.budgetBlockedMessage());
    }

    mission.archived = false; // at work among the archived ones, nobody would see what it does and costs
    if (userMessage !== undefined) {
      keepUnheard(missionId, [userMessage]);
      rememberSaid(missionId, 'user', userMessage);
    }
    const hadFinished = mission.status === 'done';
    const told = [...mission.unheard];
    const message = told.length > 0 ? told.join('\n\n') : undefined;
    const stop: Stop = {
      budget: missionStoppedByBudget(mission),
      userMessage: message,
      isReopened:
        userMessage !== undefined ? MISSION_ENDED.includes(mission.status) : hasMessage && mission.status === 'done',
    };

    if (mission.status !== 'paused') {
      reopenTasks(missionId, externalKill !== undefined);
      Object.assign(mission, { status: 'paused', finishedAt: null, summary: null, abortedByBudget: false });
      if (!externalKill) state.skillReview.reopenFailedSkillReview(mission); // else its maestro has said so itself
    }
    if (stop.isReopened) {
      Object.assign(mission, { closeAskedAt: null, closeConfirmedAt: null });
      state.maestros.stopMaestro(missionId);
    }
    store.changed({ show: [], save: { missions: [missionId] } }); // its end or its new start shows it

    if (isComplete(missionId)) {
      mission.status = 'planning'; // at once: git may take a moment
      state.missions.missionChanged(mission);
      stop.unmerged = await state.missions.unmergedBranch(missionId);
      if (state.missions.findMission(missionId)?.status !== 'planning') return mission; // paused or deleted meanwhile
      if (!stop.unmerged && message === undefined && !isUnanswered(mission))
        return state.missions.finishMission(missionId);
    }
    if (mission.maestro === 'mock') return state.missions.startMission(missionId);
    const standing = externalKill
      ? join(externalKillResumeContext(missionId, externalKill.code), message && `User message: ${message}`)
      : standingOf(mission, stop);
    const inWords = state.missionLists.getMissionTalk(missionId).filter(({ from }) => from !== 'board');
    const spokeLast = message === undefined && inWords.at(-1)?.from === 'maestro';
    const resumed = join(
      standing,
      memoryOf(mission, message),
      spokeLast && !state.missions.awaitsUser(missionId) ? ASK_AGAIN : '',
      reportsText(state.inbox.inboxList(missionId), hadFinished),
    );
    return state.maestros.runMaestroMission(mission, resumed, true, told.length);
  };

  const withFolder = (missionId: string) => {
    const mission = state.missions.requireMission(missionId);
    return [mission, state.workspaces.findWorkspace(mission.workspaceId)?.path] as const;
  };

  return {
    resumeMission,
    reopenMissionWithMessage: (missionId, text) => resumeMission(missionId, { userMessage: text }),
    resumeContext,
    externalKillResumeContext,
    keepUnheard,
    rememberSaid,
    hasUserSaid(missionId, words) {
      const mission = state.missions.findMission(missionId);
      const brief = mission && !mission.skillReview ? mission.brief : ''; // a review's is the app's
      const questions = store.snapshot.boardCards.flatMap((card) =>
        card.missionId === missionId ? card.questions : [],
      );
      const answers = questions.map(({ answer }) => answer?.text ?? '');
      return hasAskedFor(words, state.missionLists.getMissionTalk(missionId), [brief, ...answers]);
    },
    forgetSaid(missionId) {
      state.missionLists.deleteMissionLists(missionId);
    },
    nextTurnContext(missionId, next) {
      const mission = state.missions.requireMission(missionId);
      return join(standingOf(mission, { isNextTurn: true }), memoryOf(mission, next));
    },
    unmergedBranch: async (missionId) => unmergedBranch(...withFolder(missionId)),
    workBesideBranch: async (missionId) => workBesideBranch(...withFolder(missionId)),
  };
};
