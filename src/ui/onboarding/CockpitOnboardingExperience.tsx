import { useEffect } from 'react';
import { JourneyChecklist } from './JourneyChecklist.tsx';
import { selectShouldAutoStart, useTour } from './tour.ts';
import { TourOverlay } from './TourOverlay.tsx';
import { useJourneyTracker } from './useJourneyTracker.ts';

/** The guided tour of the cockpit and the list of first steps. */
export function CockpitOnboardingExperience() {
  useJourneyTracker();
  const shouldStart = useTour(selectShouldAutoStart);
  useEffect(() => {
    if (shouldStart) useTour.getState().start();
  }, [shouldStart]);
  return (
    <>
      <TourOverlay />
      <JourneyChecklist />
    </>
  );
}
