import type { StateContext } from '../core/context.ts';

/** Which agent program leads a mission, its run and its end. */
export interface Maestros {}

export const createMaestros = (_ctx: StateContext): Maestros => ({});
