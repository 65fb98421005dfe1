import { expect, test } from 'vitest';
import {
  applyEvolutionSettingsPatch,
  EVOLUTION_POLICY_DEFAULTS,
  EVOLUTION_SCORE_WEIGHT_DEFAULTS,
  EvolutionSettings,
  EvolutionSettingsPatch,
  resolveEvolutionPolicy,
} from './settings.ts';

const defaults = {
  enabled: true,
  autonomy: 'suggest',
  autoPromote: false,
  requireApprovalFor: { security: true, production: true, permissions: true, tools: true, costIncreasePct: 10 },
  minExecutions: 5,
  pauseAfterFailedAttempts: 3,
  pauseDays: 7,
  scoreWeights: { reliability: 0.3, quality: 0.25, efficiency: 0.2, security: 0.15, autonomy: 0.1 },
};

test('settings from before agent evolution', () => {
  const settings = EvolutionSettings.parse({});
  expect(settings).toStrictEqual(defaults);
  expect(resolveEvolutionPolicy(settings)).toEqual({
    policy: EVOLUTION_POLICY_DEFAULTS,
    weights: EVOLUTION_SCORE_WEIGHT_DEFAULTS,
  });
});

test.each([
  [{}, {}],
  [{ autonomy: 'autonomous' }, { autonomy: 'autonomous' }],
  [{ enabled: undefined, scoreWeights: { quality: undefined } }, {}],
  [{ requireApprovalFor: { tools: false } }, { requireApprovalFor: { ...defaults.requireApprovalFor, tools: false } }],
  [
    { requireApprovalFor: { costIncreasePct: null } },
    { requireApprovalFor: { ...defaults.requireApprovalFor, costIncreasePct: null } },
  ],
  [{ scoreWeights: { quality: 0 } }, { scoreWeights: { ...defaults.scoreWeights, quality: 0 } }],
  [{ policy: { minScoreGain: 0.1 } }, { policy: { minScoreGain: 0.1 } }],
  [{ evolutionScoreWeights: { cost: 1 } }, { evolutionScoreWeights: { cost: 1 } }],
])('the patch %j changes nothing else', (patch, changed) => {
  const current = EvolutionSettings.parse({});
  const merged = applyEvolutionSettingsPatch(current, EvolutionSettingsPatch.parse(patch));
  expect(merged).toStrictEqual({ ...defaults, ...changed });
  expect(current).toStrictEqual(defaults);
});

test('a patch keeps the thresholds that were set before', () => {
  const current = EvolutionSettings.parse({ policy: { minScoreGain: 0.1 } });
  const merged = applyEvolutionSettingsPatch(current, { policy: { minComparedCases: 4 } });
  expect(resolveEvolutionPolicy(merged).policy).toEqual({
    ...EVOLUTION_POLICY_DEFAULTS,
    minScoreGain: 0.1,
    minComparedCases: 4,
  });
});

test.each([
  { policy: { minPatternOccurrences: 1 } },
  { requireApprovalFor: { costIncreasePct: 1001 } },
  { scoreWeights: { quality: 1.1 } },
  { pauseDays: 0 },
])('the patch %j is refused', (patch) => expect(EvolutionSettingsPatch.safeParse(patch).success).toBe(false));
