import type { StateContext } from '../core/context.ts';

/** The plan of a mission. */
export interface Tasks {}

export const createTasks = (_ctx: StateContext): Tasks => ({});
