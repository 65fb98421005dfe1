import type { StateContext } from '../core/context.ts';

/** The agent programs of this machine and the models that they offer. */
export interface Models {}

export const createModels = (_ctx: StateContext): Models => ({});
