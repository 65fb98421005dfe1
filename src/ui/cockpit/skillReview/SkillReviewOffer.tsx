/** Offers a skill review for a project that had none. */
export function SkillReviewOffer() {
  return null;
}
