import type { Task, TaskStatus } from '@halvek/shared/domain/task';
import type { StateContext } from '../core/context.ts';

/** The plan of a mission. */
export interface Tasks {
  /** Replaces the plan; a mission that was being planned now runs. null: no such mission. */
  setMissionPlan(missionId: string, titles: readonly string[]): Task[] | null;
  /** null leaves the result or the pane as it was. False: no such task. */
  updateTask(taskId: string, status: TaskStatus, result: string | null, paneId: string | null): boolean;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createTasks = (_ctx: StateContext): Tasks => ({ setMissionPlan: notBuilt, updateTask: notBuilt });
