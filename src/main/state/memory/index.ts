import type { StateContext } from '../core/context.ts';

/** The maestro's keys and values, and the project memory. */
export interface Memory {}

export const createMemory = (_ctx: StateContext): Memory => ({});
