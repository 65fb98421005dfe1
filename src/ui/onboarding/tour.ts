/**
 * What the first run remembers: the guided tour, the introductions seen and the first steps taken. The lasting part is
 * stored with the settings, as `onboardingTour`.
 */
import { type OnboardingJourney, OnboardingTourSettings } from '@halvek/shared/domain/onboarding';
import { create } from 'zustand';
import { createSequence, saveSettings } from '../store/settings.ts';
import { useApp } from '../store/app.ts';
import { clampStep, resolveStep, TOUR_STEPS, type TourStep, type TourStepId, tourStepIndex } from './tour/steps.ts';

export type Milestone = keyof OnboardingJourney;

interface TourState extends OnboardingTourSettings {
  /** The stored part is here. */
  hydrated: boolean;
  /** A step shows. */
  active: boolean;
  /** Starts by itself when the cockpit shows. */
  armed: boolean;
  checklistOpen: boolean;
  /** Takes the stored part from the first settings that arrive. */
  hydrateFromSettings: (settings: { onboardingTour: OnboardingTourSettings }) => void;
  armAutoStart: () => void;
  start: () => void;
  next: () => void;
  back: () => void;
  /** Shows the step, whether or not its element is there. */
  goTo: (id: TourStepId) => void;
  skip: () => void;
  finish: () => void;
  restart: () => void;
  markIntroSeen: () => void;
  markMilestone: (milestone: Milestone) => void;
  setChecklistOpen: (open: boolean) => void;
  dismissChecklist: () => void;
}

const nothingSeen = OnboardingTourSettings.parse({});

export const useTour = create<TourState>()((set, get) => {
  const change = (state: Partial<TourState>) => {
    set(state);
    schedulePersist();
  };
  const enter = (stepIndex: number) => {
    const { screen, setScreen } = useApp.getState();
    const step = TOUR_STEPS[stepIndex]!;
    if (screen !== step.screen) setScreen(step.screen);
    change({ stepIndex, active: true, status: 'active', armed: false });
  };
  const nearest = (index: number, direction: 1 | -1) => resolveStep(index, direction, useApp.getState().screen);
  const end = (status: 'skipped' | 'completed') => change({ active: false, armed: false, status });

  return {
    ...nothingSeen,
    hydrated: false,
    active: false,
    armed: false,
    checklistOpen: false,

    hydrateFromSettings: ({ onboardingTour }) => {
      if (get().hydrated) return;
      const stored = OnboardingTourSettings.catch(nothingSeen).parse(onboardingTour ?? {});
      const early = Object.entries(get().journey).filter(([, reached]) => reached); // reached before this moment
      const journey = { ...stored.journey, ...Object.fromEntries(early) };
      set({
        ...stored,
        journey,
        hydrated: true,
        active: stored.status === 'active', // it was interrupted, and goes on where it was
        stepIndex: clampStep(stored.stepIndex),
      });
      if (early.some(([milestone]) => !stored.journey[milestone as Milestone])) schedulePersist();
    },

    armAutoStart: () => set({ armed: true }),
    start: () => {
      if (!get().active) enter(nearest(0, 1));
    },
    next: () => {
      if (!get().active) return;
      const index = nearest(get().stepIndex + 1, 1);
      if (index < 0) end('completed');
      else enter(index);
    },
    back: () => {
      const index = get().active ? nearest(get().stepIndex - 1, -1) : -1;
      if (index >= 0) enter(index);
    },
    goTo: (id) => {
      const index = tourStepIndex(id);
      if (index >= 0) enter(index);
    },
    skip: () => end('skipped'),
    finish: () => end('completed'),
    restart: () => enter(0),

    markIntroSeen: () => {
      if (!get().introSeen) change({ introSeen: true });
    },
    markMilestone: (milestone) => {
      const { journey } = get();
      if (!journey[milestone]) change({ journey: { ...journey, [milestone]: true } });
    },
    setChecklistOpen: (checklistOpen) => set({ checklistOpen }),
    dismissChecklist: () => change({ checklistDismissed: true, checklistOpen: false }),
  };
});

const inSequence = createSequence();
let scheduled = false;

/** All changes of one moment become one write. Before the stored part is here, nothing may write over it. */
const schedulePersist = () => {
  if (scheduled) return;
  scheduled = true;
  queueMicrotask(() => {
    scheduled = false;
    if (!useTour.getState().hydrated) return;
    const onboardingTour = toPersistedTour(useTour.getState());
    inSequence(() => saveSettings({ onboardingTour })).catch((error: unknown) => {
      console.warn('[tour] falha ao persistir onboardingTour', error); // the next change writes all of it again
    });
  });
};

const toPersistedTour = (state: TourState): OnboardingTourSettings => OnboardingTourSettings.parse(state);

export const selectCurrentStep = ({ active, stepIndex }: TourState): TourStep | null =>
  active ? (TOUR_STEPS[stepIndex] ?? null) : null;

/** Whether the tour is about to start by itself. */
export const selectShouldAutoStart = ({ armed, status, active }: TourState): boolean =>
  armed && status === 'pending' && !active;
