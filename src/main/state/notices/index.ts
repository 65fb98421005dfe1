import type { StateContext } from '../core/context.ts';

/** Notices to the person, written and spoken. */
export interface Notices {}

export const createNotices = (_ctx: StateContext): Notices => ({});
