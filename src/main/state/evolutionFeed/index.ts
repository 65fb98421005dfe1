import type { StateContext } from '../core/context.ts';

/** What agent evolution learns from the state. */
export interface EvolutionFeed {}

export const createEvolutionFeed = (_ctx: StateContext): EvolutionFeed => ({});
