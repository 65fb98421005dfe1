import type { StateContext } from '../core/context.ts';

/** Missions: create, start, pause, abort, delete; messages to their maestro; resuming. */
export interface Missions {}

export const createMissions = (_ctx: StateContext): Missions => ({});
