import { expect, test } from 'vitest';
import { OnboardingTourPatch, OnboardingTourSettings } from './onboarding.ts';

test('an empty record is a tour at its start, and shares nothing with the next one', () => {
  const first = OnboardingTourSettings.parse({});
  first.journey.missionCreated = true;
  expect(OnboardingTourSettings.parse({})).toEqual({
    introSeen: false,
    status: 'pending',
    stepIndex: 0,
    journey: {
      workspaceOpened: false,
      missionCreated: false,
      maestroPlanned: false,
      firstPaneLive: false,
      cardInQa: false,
      missionFinished: false,
    },
    checklistDismissed: false,
    maestroModelStepDone: false,
    missionsIntroSeen: false,
  });
});

test.each([[{}], [{ journey: {} }], [{ journey: { cardInQa: true } }], [{ stepIndex: 3 }]])(
  'the patch %j stays as it is',
  (patch) => expect(OnboardingTourPatch.parse(patch)).toEqual(patch),
);

test.each([[{ stepIndex: -1 }], [{ stepIndex: 1.5 }], [{ status: 'done' }], [{ journey: { cardInQa: 1 } }]])(
  'the patch %j is refused',
  (patch) => expect(OnboardingTourPatch.safeParse(patch).success).toBe(false),
);
