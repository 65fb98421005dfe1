import { applyEvolutionSettingsPatch } from '@halvek/shared/domain/evolution/settings';
import type { OnboardingTourPatch, OnboardingTourSettings } from '@halvek/shared/domain/onboarding';
import type { Settings, SettingsPatch } from '@halvek/shared/ipc/settings';
import { definedOnly } from '@halvek/shared/values';

/** A new record. Nested records are replaced whole, except for the tour and the evolution settings. */
export const applySettingsPatch = (current: Settings, patch: SettingsPatch): Settings => {
  const { onboardingTour, evolution, ...whole } = patch;
  return {
    ...current,
    ...definedOnly(whole),
    ...(evolution && { evolution: applyEvolutionSettingsPatch(current.evolution, evolution) }),
    ...(onboardingTour && { onboardingTour: patchTour(current.onboardingTour, onboardingTour) }),
  };
};

const patchTour = (tour: OnboardingTourSettings, { journey, ...patch }: OnboardingTourPatch) => ({
  ...tour,
  ...definedOnly(patch),
  journey: { ...tour.journey, ...definedOnly(journey ?? {}) },
});
