/** Repairs stored settings: what is invalid or missing takes its factory value, and costs nothing else. */
import { OnboardingJourney, OnboardingTourSettings } from '@halvek/shared/domain/onboarding';
import { Settings } from '@halvek/shared/ipc/settings';
import type { z } from 'zod';
import { defaultSettings } from './defaults.ts';

const fieldsOf = (stored: unknown): Record<string, unknown> =>
  typeof stored === 'object' && stored !== null ? (stored as Record<string, unknown>) : {};

/** For records of which every field has a default. */
export const mergeFieldwise = <Shape extends z.core.$ZodShape>(shape: Shape, stored: unknown) => {
  const values = fieldsOf(stored);
  return Object.fromEntries(
    Object.entries(shape as unknown as Record<string, z.ZodType>).map(([name, field]) => {
      const { success, data } = field.safeParse(values[name]);
      return [name, success ? data : field.parse(undefined)];
    }),
  ) as z.output<z.ZodObject<Shape>>;
};

export const mergeOnboardingTour = (stored: unknown): OnboardingTourSettings => ({
  ...mergeFieldwise(OnboardingTourSettings.shape, stored),
  journey: mergeFieldwise(OnboardingJourney.shape, fieldsOf(stored).journey),
});

/** `onInvalid` hears of each key whose stored value is given up. */
export const mergeSettings = (stored: unknown, onInvalid: (key: string) => void = () => {}): Settings => {
  const values = fieldsOf(stored);
  const merged: Record<string, unknown> = defaultSettings();
  for (const [key, field] of Object.entries(Settings.shape)) {
    if (!Object.hasOwn(values, key)) continue;
    const { success, data } = field.safeParse(values[key]);
    if (success) merged[key] = data;
    else onInvalid(key);
  }
  return { ...(merged as Settings), onboardingTour: mergeOnboardingTour(values.onboardingTour) };
};
