import { expect, test } from 'vitest';
import { SettingsPatch } from './settings.ts';

test.each([
  {},
  { onboardingTour: { journey: { cardInQa: true } } },
  { evolution: { requireApprovalFor: { costIncreasePct: null } } },
])('the patch %j gains no default', (patch) => expect(SettingsPatch.parse(patch)).toEqual(patch));
