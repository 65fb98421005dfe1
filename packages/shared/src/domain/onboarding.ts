import { z } from 'zod';
import { count, withoutDefaults } from '../schema.ts';

const notYet = () => z.boolean().default(false);

/** Milestones of a person's first mission. Each goes from false to true once. */
export const OnboardingJourney = z.object({
  workspaceOpened: notYet(),
  missionCreated: notYet(),
  maestroPlanned: notYet(),
  firstPaneLive: notYet(),
  cardInQa: notYet(),
  missionFinished: notYet(),
});
export type OnboardingJourney = z.infer<typeof OnboardingJourney>;

export const OnboardingTourStatus = z.enum(['pending', 'active', 'completed', 'skipped']);
export type OnboardingTourStatus = z.infer<typeof OnboardingTourStatus>;

/** How far a person has come with the introductions, the guided tour and the journey checklist. */
export const OnboardingTourSettings = z.object({
  introSeen: notYet(),
  status: OnboardingTourStatus.default('pending'),
  stepIndex: count().default(0), // index into the UI's list of tour steps
  journey: OnboardingJourney.prefault({}),
  checklistDismissed: notYet(),
  maestroModelStepDone: notYet(), // answered, by a choice or by a skip
  missionsIntroSeen: notYet(),
});
export type OnboardingTourSettings = z.infer<typeof OnboardingTourSettings>;

export const OnboardingTourPatch = z
  .object({
    ...withoutDefaults(OnboardingTourSettings.shape),
    journey: z.object(withoutDefaults(OnboardingJourney.shape)).partial(),
  })
  .partial();
export type OnboardingTourPatch = z.infer<typeof OnboardingTourPatch>;
