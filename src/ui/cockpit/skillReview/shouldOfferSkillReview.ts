import type { Workspace } from '@halvek/shared/domain/workspace';

/** Each workspace is offered one review, once. */
export const shouldOfferSkillReview = (workspace: Workspace | null): boolean =>
  workspace !== null && !workspace.closed && workspace.skillReviewOfferedAt === null;
