import { rm } from 'node:fs/promises';
import path from 'node:path';
import type { Mission } from '@halvek/shared/domain/mission';
import { isPersonsOwn } from '@halvek/shared/domain/pane';
import type { Task } from '@halvek/shared/domain/task';
import type { StateContext } from '../core/context.ts';
import { say } from '../texts.ts';
import type { MissionEnd } from './index.ts';

type Uses = 'costs' | 'maestros' | 'missions' | 'observers' | 'panes' | 'skillReview' | 'tasks';

const missionSummary = (tasks: readonly Pick<Task, 'status'>[], usd: number, unmerged: string | null): string => {
  const count = (status: Task['status']) => tasks.filter((task) => task.status === status).length;
  const failed = count('failed');
  return [
    say('tasksDone', { done: count('done'), all: tasks.length }),
    ...(failed > 0 ? [say('tasksFailed', { failed })] : []),
    ...(unmerged ? [say('notMerged', { branch: unmerged })] : []),
    say('spent', { amount: `$${usd.toFixed(2)}` }),
  ].join(' · ');
};

export const createMissionEnd = ({ state, store, panes, folders, now }: StateContext<Uses>): MissionEnd => {
  const tasksOf = (missionId: string) => store.snapshot.tasks.filter((task) => task.missionId === missionId);

  const closeBrowsers = async (paneIds: readonly string[]) => {
    for (const paneId of paneIds) {
      try {
        if (!(await panes.holdsText(paneId))) await state.panes.closePane(paneId);
      } catch (error) {
        console.error(`[mission-end] could not close browser pane ${paneId}:`, error);
      }
    }
  };
  /**
   * Closes the mission's browser panes, which no later maestro could operate. What the person has typed there and not
   * saved stays, and is theirs to close, as are the pages that they have opened. Nobody waits for it.
   */
  const releaseMissionBrowsers = (missionId: string) => {
    const browsers = store.snapshot.panes.filter(
      (pane) => pane.missionId === missionId && pane.adapter === 'browser' && !isPersonsOwn(pane),
    );
    void closeBrowsers(browsers.map(({ id }) => id));
  };

  const endMission: MissionEnd['endMission'] = (mission, end) => {
    Object.assign(mission, end);
    state.skillReview.closeOrphanedSkillReview(mission);
    releaseMissionBrowsers(mission.id);
    return state.missions.missionChanged(mission);
  };

  /** The maestro may finish its turn. */
  const finish = (mission: Mission, summary: string, finishedAt: number) => {
    state.missions.clearTimers(mission.id);
    state.maestros.liveMaestro(mission.id)?.endInput();
    return endMission(mission, { status: 'done', finishedAt, summary });
  };

  return {
    endMission,

    async abortMission(missionId, reason = say('aborted'), byBudget = false) {
      const mission = state.missions.requireMission(missionId);
      state.maestros.stopMaestro(missionId);
      state.missions.clearTimers(missionId);
      const at = now();
      for (const task of tasksOf(missionId)) {
        if (task.status !== 'running' && task.status !== 'pending') continue;
        task.status = 'failed'; // a resume puts it back
        state.tasks.taskChanged(task);
      }
      endMission(mission, { status: 'aborted', finishedAt: at, summary: reason, abortedByBudget: byBudget });
      void state.costs.haltExecutorSpend(missionId);
      state.observers.missionFinished(mission, { outcome: 'aborted', at });
      return mission;
    },

    finishMission(missionId, unmerged = null) {
      const mission = state.missions.requireMission(missionId);
      const at = now();
      finish(mission, missionSummary(tasksOf(missionId), mission.usd, unmerged), at);
      state.observers.missionFinished(mission, { outcome: 'done', at });
      return mission;
    },

    finishMissionWithSummary(missionId, summary) {
      const mission = state.missions.findMission(missionId);
      if (!mission) return null;
      const at = now();
      state.missions.rememberSaid(missionId, 'maestro', summary); // the user may answer it, which reopens the mission
      finish(mission, summary, at);
      state.observers.missionFinished(mission, { outcome: 'done', at });
      return mission;
    },

    async deleteMission(missionId) {
      const { snapshot } = store;
      const exists = () => snapshot.missions.some(({ id }) => id === missionId);
      if (exists()) {
        state.maestros.stopMaestro(missionId);
        state.missions.clearTimers(missionId);
        await state.panes.closePanesWhere((pane) => pane.missionId === missionId && !isPersonsOwn(pane));
      }
      if (exists()) {
        // A run that began during the wait has found its mission alive.
        state.maestros.stopMaestro(missionId);
        state.missions.clearTimers(missionId);
        const others = (row: { missionId: string | null }) => row.missionId !== missionId;
        state.missions.forgetSaid(missionId);
        snapshot.missions = snapshot.missions.filter(({ id }) => id !== missionId);
        snapshot.tasks = snapshot.tasks.filter(others);
        snapshot.boardColumns = snapshot.boardColumns.filter(others);
        const cardIds = snapshot.boardCards.filter((card) => !others(card)).map(({ id }) => id);
        snapshot.boardCards = snapshot.boardCards.filter(others);
        snapshot.memory = snapshot.memory.filter((entry) => entry.scope !== 'mission' || others(entry));
        snapshot.panes.forEach((pane, at) => {
          pane.index = at + 1;
          if (!others(pane)) pane.missionId = null; // the person's own, in which a server of theirs may run
        });
        store.changed({
          show: ['missions', 'tasks', 'panes', 'boardColumns', 'boardCards'],
          save: {
            panes: 'all',
            missions: 'all',
            tasks: 'all',
            boardColumns: 'all',
            boardCards: cardIds,
            memory: 'all',
          },
        });
        void state.costs.haltExecutorSpend(missionId); // what the maestro has given to such a pane
        if (folders.boardAttachments) {
          // The files are of no use to anybody; one that can't be removed must not keep the mission.
          await rm(path.join(folders.boardAttachments, missionId), { recursive: true, force: true }).catch(() => {});
        }
      }
      const { workspaces, missions, tasks, panes, memory } = snapshot;
      return { workspaces, missions, tasks, panes, memory };
    },
  };
};
