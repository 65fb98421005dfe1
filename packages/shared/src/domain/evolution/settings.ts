import { z } from 'zod';
import { withoutDefaults } from '../../schema.ts';
import { definedOnly } from '../../values.ts';
import { FitnessWeights, weight } from './execution.ts';

export const EvolutionAutonomy = z.enum([
  'observe', // collects evidence only
  'suggest', // proposes; the user decides
  'autonomous', // may advance candidates itself
]);
export type EvolutionAutonomy = z.infer<typeof EvolutionAutonomy>;

/** Which changes need a person before a candidate is promoted. */
export const EvolutionApprovalPolicy = z.object({
  security: z.boolean().default(true),
  production: z.boolean().default(true),
  permissions: z.boolean().default(true),
  tools: z.boolean().default(true),
  costIncreasePct: z.number().min(0).max(1000).nullable().default(10), // null: never
});
export type EvolutionApprovalPolicy = z.infer<typeof EvolutionApprovalPolicy>;

/** The engine's thresholds. */
export const EvolutionPolicy = z.object({
  minPatternOccurrences: z.int().min(2).max(100), // at least 2: one bad run never changes an agent
  minScoreGain: z.number().min(0).max(1),
  costExplosionFactor: z.number().min(1).max(100),
  maxQualityLossPct: z.number().min(0).max(100),
  criticalRegressionRate: z.number().min(0).max(1),
  benchmarkBudgetUsd: z.number().min(0).max(1000), // both versions together
  benchmarkCasesPerSet: z.int().min(1).max(20),
  minComparedCases: z.int().min(1).max(100),
});
export type EvolutionPolicy = z.infer<typeof EvolutionPolicy>;

export const EVOLUTION_POLICY_DEFAULTS: Readonly<EvolutionPolicy> = {
  minPatternOccurrences: 3,
  minScoreGain: 0.05,
  costExplosionFactor: 2,
  maxQualityLossPct: 5,
  criticalRegressionRate: 0.2,
  benchmarkBudgetUsd: 2,
  benchmarkCasesPerSet: 3,
  minComparedCases: 3,
};

/** How much each term counts when a candidate is compared with the current version. */
export const EvolutionScoreWeights = z.object({
  quality: weight(),
  success: weight(),
  reliability: weight(),
  security: weight(),
  cost: weight(),
  latency: weight(),
  regression: weight(), // counts against the candidate
});
export type EvolutionScoreWeights = z.infer<typeof EvolutionScoreWeights>;

export const EVOLUTION_SCORE_WEIGHT_DEFAULTS: Readonly<EvolutionScoreWeights> = {
  quality: 0.3,
  success: 0.25,
  reliability: 0.15,
  security: 0.2,
  cost: 0.15,
  latency: 0.05,
  regression: 0.4,
};

export const EvolutionSettings = z.object({
  enabled: z.boolean().default(true),
  autonomy: EvolutionAutonomy.default('suggest'),
  autoPromote: z.boolean().default(false), // only when autonomous, and once every approval is given
  requireApprovalFor: EvolutionApprovalPolicy.prefault({}),
  minExecutions: z.int().min(1).max(1000).default(5), // before a version is judged
  pauseAfterFailedAttempts: z.int().min(1).max(50).default(3),
  pauseDays: z.int().min(1).max(365).default(7),
  scoreWeights: FitnessWeights.prefault({}),
  policy: EvolutionPolicy.partial().optional(), // an absent threshold takes its default
  evolutionScoreWeights: EvolutionScoreWeights.partial().optional(),
});
export type EvolutionSettings = z.infer<typeof EvolutionSettings>;

export const EvolutionSettingsPatch = z
  .object({
    ...withoutDefaults(EvolutionSettings.shape),
    requireApprovalFor: z.object(withoutDefaults(EvolutionApprovalPolicy.shape)).partial(),
    scoreWeights: z.object(withoutDefaults(FitnessWeights.shape)).partial(),
  })
  .partial();
export type EvolutionSettingsPatch = z.infer<typeof EvolutionSettingsPatch>;

/** The thresholds and weights in force. */
export const resolveEvolutionPolicy = (
  settings: EvolutionSettings,
): { policy: EvolutionPolicy; weights: EvolutionScoreWeights } => ({
  policy: { ...EVOLUTION_POLICY_DEFAULTS, ...definedOnly(settings.policy ?? {}) },
  weights: { ...EVOLUTION_SCORE_WEIGHT_DEFAULTS, ...definedOnly(settings.evolutionScoreWeights ?? {}) },
});

/** The settings with a patch laid over them, field by field in the nested records, too. */
export const applyEvolutionSettingsPatch = (
  current: EvolutionSettings,
  patch: EvolutionSettingsPatch,
): EvolutionSettings => {
  const policy = { ...current.policy, ...definedOnly(patch.policy ?? {}) };
  const weights = { ...current.evolutionScoreWeights, ...definedOnly(patch.evolutionScoreWeights ?? {}) };
  return {
    ...current,
    ...definedOnly(patch),
    requireApprovalFor: { ...current.requireApprovalFor, ...definedOnly(patch.requireApprovalFor ?? {}) },
    scoreWeights: { ...current.scoreWeights, ...definedOnly(patch.scoreWeights ?? {}) },
    ...((patch.policy ?? current.policy) && { policy }),
    ...((patch.evolutionScoreWeights ?? current.evolutionScoreWeights) && { evolutionScoreWeights: weights }),
  };
};

export const EVOLUTION_ERROR_CODES = {
  NOT_IMPLEMENTED: 'evolution/not_implemented',
  NOT_FOUND: 'evolution/not_found',
  BAD_STATE: 'evolution/bad_state',
  APPROVAL_REQUIRED: 'evolution/approval_required', // only the user may give it
  DISABLED: 'evolution/disabled',
} as const;
