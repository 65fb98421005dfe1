import { useLayoutEffect } from 'react';
import { JourneyChecklist } from './journey/JourneyChecklist.tsx';
import { useJourneyTracker } from './journey/useJourneyTracker.ts';
import { selectShouldAutoStart, useTour } from './tour.ts';
import { TourOverlay } from './tour/TourOverlay.tsx';

/** The guided tour of the cockpit and the list of first steps. */
export function CockpitOnboardingExperience() {
  useJourneyTracker();
  const shouldStart = useTour(selectShouldAutoStart);
  useLayoutEffect(() => {
    if (shouldStart) useTour.getState().start(); // before anything that waits for the tour's end could be seen
  }, [shouldStart]);
  return (
    <>
      <TourOverlay />
      <JourneyChecklist />
    </>
  );
}
