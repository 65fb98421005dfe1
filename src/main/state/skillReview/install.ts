import type { InstalledSkill } from '@halvek/shared/domain/installedSkill';
import type { RecommendationPatch, SkillReviews } from './index.ts';

/** Installs the one skill that a recommendation names, and keeps its card up to date. Fails only when that card is not there. */
export const installRecommendation = async (
  reviews: SkillReviews,
  missionId: string,
  recommendationId: string,
  installFromLink: (
    link: string,
    choice: { one: string },
  ) => Promise<{ installed: InstalledSkill[]; skipped: string[] }>,
) => {
  const patch = (change: RecommendationPatch) =>
    reviews.skillReviewPatchRecommendation(missionId, recommendationId, change);
  const { name, origin } = patch({ status: 'installing', error: null });
  try {
    const { installed, skipped } = await installFromLink(origin, { one: name });
    const [skill] = installed;
    if (!skill) throw new Error(skipped.join('; ') || 'no skill found at the origin');
    const { id: skillId, hasScripts, warnings } = skill;
    return {
      ok: true as const,
      skill,
      skipped,
      recommendation: patch({ status: 'installed', skillId, hasScripts, warnings }),
    };
  } catch (error) {
    const { message } = error as Error;
    patch({ status: 'failed', error: message });
    return { ok: false as const, message: `Install of "${name}" failed: ${message}` };
  }
};
