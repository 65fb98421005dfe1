import type { StateContext } from '../core/context.ts';

/** Bots, their conversations, delegations, schedules and the edges between them. */
export interface Bots {}

export const createBots = (_ctx: StateContext): Bots => ({});
