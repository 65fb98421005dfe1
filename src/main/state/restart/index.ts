import type { StateContext } from '../core/context.ts';

/** What a start repairs, and how panes of the last run come back. */
export interface Restart {}

export const createRestart = (_ctx: StateContext): Restart => ({});
