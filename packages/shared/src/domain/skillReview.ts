import { z } from 'zod';
import { epochMs } from '../schema.ts';

export const SkillReviewStatus = z.enum(['running', 'done', 'failed']);
export type SkillReviewStatus = z.infer<typeof SkillReviewStatus>;

export const SkillRecommendationStatus = z.enum(['proposed', 'installing', 'installed', 'failed', 'skipped']);
export type SkillRecommendationStatus = z.infer<typeof SkillRecommendationStatus>;

/** A skill that the maestro proposes for the project. */
export const SkillRecommendation = z.object({
  id: z.string(),
  name: z.string(),
  reason: z.string(), // Markdown for the user
  origin: z.string(), // a GitHub owner/repo, a repository's address or that of a .zip
  status: SkillRecommendationStatus,
  skillId: z.string().nullable().default(null), // once installed
  warnings: z.array(z.string()).default([]), // of the security scan at install
  hasScripts: z.boolean().default(false),
  error: z.string().nullable().default(null),
});
export type SkillRecommendation = z.infer<typeof SkillRecommendation>;

/** The state of a mission in which the maestro studies the project and recommends skills. */
export const SkillReview = z.object({
  status: SkillReviewStatus,
  startedAt: epochMs(),
  finishedAt: epochMs().nullable(),
  analysis: z.string().nullable(), // Markdown: what the maestro understood of the project
  summary: z.string().nullable(), // Markdown: what was installed or configured
  recommendations: z.array(SkillRecommendation).default([]),
});
export type SkillReview = z.infer<typeof SkillReview>;
