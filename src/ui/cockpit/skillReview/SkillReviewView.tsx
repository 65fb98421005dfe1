/** The review of the skills that would help this project. */
export function SkillReviewView() {
  return null;
}
