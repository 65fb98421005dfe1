import type { SkillRecommendationStatus, SkillReview } from '@halvek/shared/domain/skillReview';

export const SKILL_REVIEW_PHASES = ['analysis', 'recommendations', 'install', 'summary'] as const;
type SkillReviewPhase = (typeof SKILL_REVIEW_PHASES)[number];
export interface PhaseStep {
  phase: SkillReviewPhase;
  status: 'done' | 'active' | 'failed' | 'pending';
}

const SETTLED: readonly SkillRecommendationStatus[] = ['installed', 'failed', 'skipped'];

export const phaseDone = (review: SkillReview, phase: SkillReviewPhase): boolean => {
  const { analysis, recommendations, summary } = review;
  if (phase === 'analysis') return analysis !== null;
  if (phase === 'summary') return summary !== null;
  if (recommendations.length === 0) return false;
  return phase === 'recommendations' || recommendations.every(({ status }) => SETTLED.includes(status));
};

/** Where the review is: the first phase that isn't complete is at work, or is the one that failed. */
export const derivePhases = (review: SkillReview): PhaseStep[] => {
  const firstOpen = review.status === 'done' ? -1 : SKILL_REVIEW_PHASES.findIndex((phase) => !phaseDone(review, phase));
  return SKILL_REVIEW_PHASES.map((phase, index) => {
    if (firstOpen === -1 || index < firstOpen) return { phase, status: 'done' };
    if (index > firstOpen) return { phase, status: 'pending' };
    return { phase, status: review.status === 'failed' ? 'failed' : 'active' };
  });
};

/** "42s", "3m 07s", "1h 05m". */
export const formatReviewDuration = (startedAt: number, finishedAt: number): string => {
  const seconds = Math.max(0, Math.round((finishedAt - startedAt) / 1000));
  const minutes = Math.floor(seconds / 60);
  const twoDigits = (value: number) => String(value % 60).padStart(2, '0');
  if (seconds < 60) return `${seconds}s`;
  if (minutes < 60) return `${minutes}m ${twoDigits(seconds)}s`;
  return `${Math.floor(minutes / 60)}h ${twoDigits(minutes)}m`;
};
