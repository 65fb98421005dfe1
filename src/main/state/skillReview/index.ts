import type { StateContext } from '../core/context.ts';

/** Missions that recommend skills for a project. */
export interface SkillReviews {}

export const createSkillReviews = (_ctx: StateContext): SkillReviews => ({});
