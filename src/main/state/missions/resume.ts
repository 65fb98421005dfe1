import { openBoardCards } from '@halvek/shared/domain/board';
import { missionResumable, missionStoppedByBudget } from '@halvek/shared/domain/mission';
import type { Task } from '@halvek/shared/domain/task';
import type { StateContext } from '../core/context.ts';
import type { MissionResume } from './index.ts';
import { executorPaneAlive, externalKillText, resumeText } from './resumeText.ts';

type Uses = 'maestros' | 'missions' | 'panes' | 'tasks';

/** The one way by which a stopped or closed mission runs again. */
export const createResume = ({ state, store }: StateContext<Uses>): MissionResume => {
  /** The messages that have reopened missions, until a maestro begins with them: its start can fail or be cut short. */
  const unread = new Map<string, string>();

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

  const resumeContext: MissionResume['resumeContext'] = (missionId, budget = false, userMessage) =>
    resumeText(state.missions.requireMission(missionId), tasksOf(missionId), {
      budget,
      userMessage,
      executorsLive: store.snapshot.panes.some((pane) => pane.missionId === missionId && executorPaneAlive(pane)),
    });

  const externalKillResumeContext = (missionId: string, code: number) =>
    externalKillText(state.missions.requireMission(missionId), store.snapshot, code);

  const resumeMission: MissionResume['resumeMission'] = async (missionId, { userMessage, externalKill } = {}) => {
    const mission = state.missions.requireMission(missionId);
    const { boardColumns, boardCards } = store.snapshot;
    const mayResume =
      userMessage === undefined
        ? missionResumable(mission, boardColumns, boardCards)
        : mission.status === 'paused' || state.missions.missionReopenable(missionId);
    if (!mayResume) return mission;

    const messages = [unread.get(missionId), userMessage].filter((text) => text !== undefined);
    const message = messages.length > 0 ? messages.join('\n\n') : undefined;
    if (message !== undefined) unread.set(missionId, message);

    const budgetResume = missionStoppedByBudget(mission);
    if (mission.status !== 'paused') {
      reopenTasks(missionId, externalKill !== undefined);
      Object.assign(mission, { status: 'paused', finishedAt: null, summary: null, abortedByBudget: false });
    }
    if (message !== undefined) {
      Object.assign(mission, { closeAskedAt: null, closeConfirmedAt: null });
      state.maestros.stopMaestro(missionId);
    }
    store.changed({ show: [], save: { missions: [missionId] } }); // its end or its new start shows it

    const tasks = tasksOf(missionId);
    const isDelivered = tasks.length > 0 && tasks.every(({ status }) => status === 'done');
    if (message === undefined && isDelivered && openBoardCards(missionId, boardColumns, boardCards).length === 0) {
      return state.missions.finishMission(missionId);
    }
    if (mission.maestro === 'mock') return state.missions.startMission(missionId);
    const text = externalKill
      ? externalKillResumeContext(missionId, externalKill.code)
      : resumeContext(missionId, budgetResume, message);
    await state.maestros.runMaestroMission(mission, text, true);
    if (state.maestros.liveMaestro(missionId)) unread.delete(missionId);
    return mission;
  };

  return {
    resumeMission,
    reopenMissionWithMessage: (missionId, text) => resumeMission(missionId, { userMessage: text }),
    resumeContext,
    externalKillResumeContext,
  };
};
