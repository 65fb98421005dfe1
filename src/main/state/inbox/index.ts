import type { StateContext } from '../core/context.ts';

/** Reports of executors that wait for the maestro. */
export interface Inbox {}

export const createInbox = (_ctx: StateContext): Inbox => ({});
