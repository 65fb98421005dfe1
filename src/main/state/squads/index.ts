import type { StateContext } from '../core/context.ts';

/** Teams of agents that the person made, and the catalogue. */
export interface Squads {}

export const createSquads = (_ctx: StateContext): Squads => ({});
