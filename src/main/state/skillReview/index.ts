import type { Mission } from '@halvek/shared/domain/mission';
import type { SkillRecommendation, SkillReview } from '@halvek/shared/domain/skillReview';
import type { StateContext } from '../core/context.ts';
import { createMissionEndings } from './missionEndings.ts';
import { createReviews } from './reviews.ts';

/** What the maestro may say of a review. */
export interface SkillReviewPatch {
  analysis?: string;
  summary?: string;
  status?: 'done' | 'failed';
}

/** With the id of a known recommendation it changes that one. */
export interface RecommendationInput {
  id?: string;
  name: string;
  reason: string;
  origin: string;
  status?: 'proposed' | 'skipped';
}

export type RecommendationPatch = Partial<
  Pick<SkillRecommendation, 'status' | 'error' | 'skillId' | 'warnings' | 'hasScripts'>
>;

/** Missions that recommend skills for a project, and what every end of a mission has in common. */
export interface SkillReviews extends Reviews, MissionEndings {}

export interface Reviews {
  createSkillReviewMission(workspaceId: string): Mission;
  startSkillReviewMission(workspaceId: string): Promise<Mission>;
  requireSkillReview(missionId: string): { mission: Mission; review: SkillReview };
  /** A status closes the review, not the mission. */
  skillReviewSet(missionId: string, patch: SkillReviewPatch): Mission;
  skillReviewUpsertRecommendations(missionId: string, items: readonly RecommendationInput[]): SkillRecommendation[];
  skillReviewPatchRecommendation(
    missionId: string,
    recommendationId: string,
    patch: RecommendationPatch,
  ): SkillRecommendation;
}

export interface MissionEndings {
  /** Ends the review of a mission that ended first. The caller has set status and summary, and pushes and saves. */
  closeOrphanedSkillReview(mission: Mission): void;
  /** Closes the mission's browser panes without making the caller wait: no later maestro could operate them. */
  releaseMissionBrowsers(missionId: string): void;
  /** The maestro's own end of a mission. null: no such mission. */
  finishMissionWithSummary(missionId: string, summary: string): Mission | null;
  setMissionWorktree(missionId: string, branch: string): void;
}

export const createSkillReviews = (ctx: StateContext): SkillReviews => ({
  ...createReviews(ctx),
  ...createMissionEndings(ctx),
});
