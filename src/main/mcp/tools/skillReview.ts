/** Missions in which the maestro studies a project and recommends skills for it, while the user watches. */
import { z } from 'zod';
import type { ToolKit } from '../kit/index.ts';
import { installRecommendation } from '../../state/skillReview/install.ts';
import { defineTool, fail } from '../tool.ts';

const ONLY = 'Only for skill-review missions.';
const OfMission = z.object({ missionId: z.string().optional() });

export const skillReviewTools = ({ state, services, reviewMissionFor }: ToolKit) => [
  defineTool({
    name: 'skill_review_set',
    title: 'Update the skill review',
    description: `Changes the given parts of the active mission's skill review: the project analysis and the final summary (both markdown for the user, in the language of the user's interface), and the status. "done" or "failed" stamps the review finished; the mission itself still ends with mission_finish. ${ONLY}`,
    input: OfMission.extend({
      analysis: z.string().optional(),
      summary: z.string().optional(),
      status: z.enum(['done', 'failed']).optional(),
    }),
    handler({ missionId, ...patch }, ctx) {
      const { skillReview } = state.skillReview.skillReviewSet(reviewMissionFor(ctx, missionId), patch);
      return { ok: true, status: skillReview?.status, finishedAt: skillReview?.finishedAt };
    },
  }),

  defineTool({
    name: 'skill_review_recommend',
    title: 'Recommend skills for the project',
    description: `Adds recommendations to the active review, which the user sees live, or changes them: without id a new one (status "proposed"), with an existing id an update. Use status "skipped" for a candidate that is already installed or discarded. reason is markdown for the user in the language of the interface; origin is the install link (GitHub owner/repo, repository URL or .zip URL); where it holds several skills, name must be that of the one you mean. ${ONLY}`,
    input: OfMission.extend({
      recommendations: z
        .array(
          z.object({
            id: z.string().optional(),
            name: z.string().min(1),
            reason: z.string().min(1),
            origin: z.string().min(1),
            status: z.enum(['proposed', 'skipped']).optional(),
          }),
        )
        .min(1),
    }),
    handler({ missionId, recommendations }, ctx) {
      const all = state.skillReview.skillReviewUpsertRecommendations(reviewMissionFor(ctx, missionId), recommendations);
      return {
        ok: true,
        recommendations: all.map(({ id: recommendationId, name, status }) => ({ recommendationId, name, status })),
      };
    },
  }),

  defineTool({
    name: 'skill_review_install',
    title: 'Install a recommended skill',
    description: `Installs one recommendation from its origin; the user sees the progress. Installing only copies files into the store and never runs a skill's scripts. The recommendation then records the installed skill's id, whether it has scripts, and the security warnings. Verify with skill_list afterwards. ${ONLY}`,
    input: OfMission.extend({ recommendationId: z.string() }),
    destructive: true,
    async handler({ missionId: named, recommendationId }, ctx) {
      const missionId = reviewMissionFor(ctx, named);
      const result = await installRecommendation(state.skillReview, missionId, recommendationId, (...asked) => {
        if (!services.skillInstaller) throw new Error('skills cannot be installed in this build');
        return services.skillInstaller.installFromLink(...asked);
      });
      if (!result.ok) return fail('INSTALL_FAILED', result.message);
      const { id: skillId, name, hasScripts, warnings } = result.skill;
      return { ok: true, recommendationId, skillId, name, hasScripts, warnings, skipped: result.skipped };
    },
  }),
];
