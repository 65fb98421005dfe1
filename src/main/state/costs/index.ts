import type { StateContext } from '../core/context.ts';

/** What panes and missions have cost, and the ceiling of a mission. */
export interface Costs {}

export const createCosts = (_ctx: StateContext): Costs => ({});
