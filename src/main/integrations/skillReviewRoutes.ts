import type { Mission } from '@halvek/shared/domain/mission';
import { ProjectStack } from '@halvek/shared/domain/projectStack';
import type { SkillReview } from '@halvek/shared/domain/skillReview';
import { z } from 'zod';
import { SaasBridgeError } from '../common/saasBridgeError.ts';
import { badRequest, type BridgeRoute, notFound, requireRecord, routeTable } from '../companion/http.ts';
import { readBody } from '../companion/studio/bodies.ts';
import type { SkillInstalls, SkillReader } from '../mcp/tools/skillPorts.ts';
import { summaryOf } from '../mcp/tools/skills.ts';
import { SkillReviewError } from '../state/core/errors.ts';
import type { AppState } from '../state/index.ts';
import { installRecommendation } from '../state/skillReview/install.ts';
import { filledText } from './bodies.ts';

const Start = z.object({
  workspaceId: z.string('"workspaceId" must be a string.').optional(),
  stack: z.unknown().optional(),
});
const Install = z.object({ recommendationId: filledText('"recommendationId" is required.') });

export interface Skills {
  store: SkillReader;
  installer: SkillInstalls;
}

/** A companion starts a skill review, reads it, and installs what it recommends. */
export const skillReviewRoutes = (
  state: Pick<AppState, 'get' | 'missions' | 'skillReview'>,
  { store, installer }: Skills,
): BridgeRoute => {
  const reviewOf = (missionId: string): SkillReview => {
    const { skillReview } = requireRecord('Mission', state.get().missions, missionId);
    if (!skillReview) throw notFound(`Mission "${missionId}" is not a skill review.`);
    return skillReview;
  };

  /** Workspaces whose review is not in the list of missions yet. */
  const starting = new Set<string>();

  return routeTable({
    'POST /api/skill-reviews': async ({ request }) => {
      const body = await readBody(request, Start);
      const stack = ProjectStack.optional().safeParse(body.stack);
      if (!stack.success) throw badRequest('"stack" must be {backend?, frontend?, mobile?, infra?, other?: string[]}.');
      const { activeWorkspaceId, workspaces, missions } = state.get();
      const workspaceId = body.workspaceId || activeWorkspaceId;
      if (!workspaceId) throw notFound('There is no active workspace and none was given.');
      requireRecord('Workspace', workspaces, workspaceId);
      // A review opens no executor, so its mission may stay in planning to its end.
      const isUnderWay = ({ status, skillReview }: Mission) =>
        (status === 'running' || status === 'planning') && skillReview?.status === 'running';
      if (
        starting.has(workspaceId) ||
        missions.some((mission) => mission.workspaceId === workspaceId && isUnderWay(mission))
      ) {
        const message = `A skill review is already running for workspace "${workspaceId}".`;
        throw new SaasBridgeError(409, 'SKILL_REVIEW_RUNNING', message);
      }
      starting.add(workspaceId);
      try {
        const mission = await state.skillReview.createSkillReviewMission(workspaceId);
        if (stack.data) mission.stack = stack.data;
        return { mission: await state.missions.startMission(mission.id) };
      } finally {
        starting.delete(workspaceId);
      }
    },

    'GET /api/skill-reviews/:id': (_, missionId) => ({ skillReview: reviewOf(missionId) }),

    'POST /api/skill-reviews/:id/install': async ({ request }, missionId) => {
      const { recommendationId } = await readBody(request, Install);
      requireRecord('Recommendation', reviewOf(missionId).recommendations, recommendationId);
      const result = await installRecommendation(state.skillReview, missionId, recommendationId, (...asked) =>
        installer.installFromLink(...asked),
      ).catch((error: unknown) => {
        throw error instanceof SkillReviewError ? new SaasBridgeError(404, error.code, error.message) : error;
      });
      if (!result.ok) throw new SaasBridgeError(409, 'INSTALL_FAILED', result.message);
      return { recommendation: result.recommendation };
    },

    'GET /api/skills': async () => ({ skills: (await store.list()).map(summaryOf) }),
  });
};

/** Takes every change of a mission, and tells those of its review. */
export const watchSkillReviews = (onUpdate: (missionId: string, review: SkillReview) => void) => {
  const published = new Map<string, string>();
  return ({ id, skillReview }: Mission): void => {
    const text = skillReview && JSON.stringify(skillReview);
    if (!text || published.get(id) === text) return;
    published.set(id, text);
    onUpdate(id, skillReview);
  };
};
