import { randomUUID } from 'node:crypto';
import type { Task, TaskStatus } from '@halvek/shared/domain/task';
import type { StateContext } from '../core/context.ts';

/** The plan of a mission. */
export interface Tasks {
  /** Replaces the plan; a mission that was being planned now runs. null: no such mission. */
  setMissionPlan(missionId: string, titles: readonly string[]): Task[] | null;
  /** null leaves the result or the pane as it was. False: no such task. */
  updateTask(taskId: string, status: TaskStatus, result: string | null, paneId: string | null): boolean;
  /** Tells the UI of a change and has it saved. */
  taskChanged(task: Task): void;
}

export const createTasks = ({ state, store }: StateContext<'missions' | 'observers' | 'tasks'>): Tasks => {
  const { snapshot } = store;

  return {
    taskChanged(task) {
      store.changed({ show: { 'task:update': task }, save: { tasks: [task.id] } });
    },

    setMissionPlan(missionId, titles) {
      const mission = state.missions.findMission(missionId);
      if (!mission) return null;
      const old = snapshot.tasks.filter((task) => task.missionId === missionId);
      const plan = titles.map((title, order): Task => ({
        id: randomUUID(),
        missionId,
        title,
        assignedPaneId: null,
        status: 'pending',
        result: null,
        order,
      }));
      snapshot.tasks = [...snapshot.tasks.filter((task) => task.missionId !== missionId), ...plan];
      if (mission.status === 'draft' || mission.status === 'planning') {
        mission.status = 'running';
        state.missions.missionChanged(mission);
      }
      // Single tasks tell nobody that the old ones are gone.
      store.changed({ show: ['tasks'], save: { tasks: old.map(({ id }) => id) } });
      for (const task of plan) state.tasks.taskChanged(task);
      return plan;
    },

    updateTask(taskId, status, result, paneId) {
      const task = snapshot.tasks.find(({ id }) => id === taskId);
      if (!task) return false;
      task.status = status;
      if (result !== null) task.result = result;
      if (paneId !== null) task.assignedPaneId = paneId;
      state.tasks.taskChanged(task);
      state.observers.taskUpdated(task);
      return true;
    },
  };
};
