import type { StateContext } from '../core/context.ts';

/** What the context engine learns from the state, and a maestro's fresh start. */
export interface ContextFeed {}

export const createContextFeed = (_ctx: StateContext): ContextFeed => ({});
