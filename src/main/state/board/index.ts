import type { StateContext } from '../core/context.ts';

/** The board of a mission: columns, cards, gates, hand-offs, questions, evidence. */
export interface Board {}

export const createBoard = (_ctx: StateContext): Board => ({});
