/** What the first run remembers: the guided tour, the introductions seen and the first steps taken. */
import type { OnboardingTourSettings } from '@halvek/shared/domain/onboarding';
import { create } from 'zustand';

export interface TourState extends OnboardingTourSettings {
  hydrated: boolean;
  active: boolean;
  /** Takes the stored state from the first settings that arrive. */
  hydrateFromSettings: (settings: { onboardingTour: OnboardingTourSettings }) => void;
  start: () => void;
}

export const useTour = create<TourState>()((set, get) => ({
  hydrated: false,
  active: false,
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
  hydrateFromSettings: ({ onboardingTour }) => {
    if (!get().hydrated) set({ ...onboardingTour, hydrated: true });
  },
  start: () => set({ active: true }),
}));

/** Whether the tour is about to start by itself. */
export const selectShouldAutoStart = (_tour: TourState): boolean => false;
