import type { StateContext } from '../core/context.ts';

/** Panes: create, close, type, interrupt; their events and their effort. */
export interface Panes {}

export const createPanes = (_ctx: StateContext): Panes => ({});
