import { z } from 'zod';
import { count } from '../schema.ts';

export const TaskStatus = z.enum(['pending', 'running', 'blocked', 'done', 'failed']);
export type TaskStatus = z.infer<typeof TaskStatus>;

/** One item of the maestro's plan. */
export const Task = z.object({
  id: z.string(),
  missionId: z.string(),
  title: z.string(),
  assignedPaneId: z.string().nullable(),
  status: TaskStatus,
  result: z.string().nullable(),
  order: count(),
});
export type Task = z.infer<typeof Task>;
