import { randomUUID } from 'node:crypto';
import type { Mission } from '@halvek/shared/domain/mission';
import { definedOnly } from '@halvek/shared/values';
import { SKILL_REVIEW_BRIEF } from '../../maestro/brief/skillReview.ts';
import type { StateContext } from '../core/context.ts';
import { SkillReviewError } from '../core/errors.ts';
import { say } from '../texts.ts';
import type { SkillReviews } from './index.ts';

export const createSkillReviews = ({ state, now }: StateContext<'missions' | 'workspaces'>): SkillReviews => {
  const requireSkillReview: SkillReviews['requireSkillReview'] = (missionId) => {
    const mission = state.missions.findMission(missionId);
    if (!mission) throw new SkillReviewError('NO_MISSION', `Mission "${missionId}" does not exist.`);
    if (!mission.skillReview) {
      throw new SkillReviewError(
        'NO_SKILL_REVIEW',
        `Mission "${missionId}" is not a skill review — the skill_review_* tools only work on missions started via the ` +
          'skill review trigger.',
      );
    }
    return { mission, review: mission.skillReview };
  };

  const createSkillReviewMission = async (workspaceId: string): Promise<Mission> => {
    state.workspaces.requireWorkspace(workspaceId);
    const mission = await state.missions.createMission({
      workspaceId,
      mode: 'free',
      squadId: null,
      brief: SKILL_REVIEW_BRIEF,
      name: say('skillReview'),
      maxUsd: null,
      attachments: [],
      e2e: false,
    });
    mission.skillReview = {
      status: 'running',
      startedAt: now(),
      finishedAt: null,
      analysis: null,
      summary: null,
      recommendations: [],
    };
    return state.missions.missionChanged(mission);
  };

  return {
    requireSkillReview,
    createSkillReviewMission,
    startSkillReviewMission: async (workspaceId) =>
      state.missions.startMission((await createSkillReviewMission(workspaceId)).id),

    skillReviewSet(missionId, patch) {
      const { mission, review } = requireSkillReview(missionId);
      Object.assign(review, definedOnly(patch));
      if (patch.status) review.finishedAt = now();
      return state.missions.missionChanged(mission);
    },

    skillReviewUpsertRecommendations(missionId, items) {
      const { mission, review } = requireSkillReview(missionId);
      const { recommendations } = review;
      for (const { id = randomUUID(), name, reason, origin, status } of items) {
        const known = recommendations.find((recommendation) => recommendation.id === id);
        if (known) {
          Object.assign(known, { name, reason, origin, status: status ?? known.status });
          continue;
        }
        recommendations.push({
          id,
          name,
          reason,
          origin,
          status: status ?? 'proposed',
          skillId: null,
          warnings: [],
          hasScripts: false,
          error: null,
        });
      }
      state.missions.missionChanged(mission);
      return recommendations;
    },

    skillReviewPatchRecommendation(missionId, recommendationId, patch) {
      const { mission, review } = requireSkillReview(missionId);
      const recommendation = review.recommendations.find(({ id }) => id === recommendationId);
      if (!recommendation) {
        const message = `Recommendation "${recommendationId}" does not exist on this mission's skill review.`;
        throw new SkillReviewError('NO_RECOMMENDATION', message);
      }
      Object.assign(recommendation, definedOnly(patch));
      state.missions.missionChanged(mission);
      return recommendation;
    },

    closeOrphanedSkillReview({ skillReview, status, summary }) {
      if (skillReview?.status !== 'running') return;
      const isDone = status === 'done';
      const ending = isDone ? 'Mission finished.' : 'Mission ended before the review finished.';
      Object.assign(skillReview, {
        status: isDone ? 'done' : 'failed',
        finishedAt: now(),
        summary: summary || ending,
      });
    },

    reopenFailedSkillReview({ skillReview }) {
      if (skillReview?.status === 'failed')
        Object.assign(skillReview, { status: 'running', finishedAt: null, summary: null });
    },
  };
};
