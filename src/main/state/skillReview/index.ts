import type { Mission } from '@halvek/shared/domain/mission';
import type { SkillRecommendation, SkillReview } from '@halvek/shared/domain/skillReview';

/** What the maestro may say of a review. */
interface SkillReviewPatch {
  analysis?: string;
  summary?: string;
  status?: 'done' | 'failed';
}

/** With the id of a known recommendation it changes that one. */
interface RecommendationInput {
  id?: string;
  name: string;
  reason: string;
  origin: string;
  status?: 'proposed' | 'skipped';
}

export type RecommendationPatch = Partial<
  Pick<SkillRecommendation, 'status' | 'error' | 'skillId' | 'warnings' | 'hasScripts'>
>;

/** Missions that recommend skills for a project. */
export interface SkillReviews {
  createSkillReviewMission(workspaceId: string): Promise<Mission>;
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
  /** Ends the review of a mission that ended first. The caller has set status and summary, and pushes and saves. */
  closeOrphanedSkillReview(mission: Mission): void;
  /** When its mission goes on: what is at work has not failed. The caller pushes and saves. */
  reopenFailedSkillReview(mission: Mission): void;
}

export { createSkillReviews } from './reviews.ts';
