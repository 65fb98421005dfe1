import { useEffect } from 'react';
import { type AppState, useApp } from '../../store/app.ts';
import { useTour } from '../tour.ts';
import { deriveJourney, JOURNEY_MILESTONES, JOURNEY_SOURCES } from './journey.ts';

/** Marks the first steps as the person takes them. It listens beside React: panes change many times a second. */
export const useJourneyTracker = (): void => {
  useEffect(() => {
    const track = (state: AppState) => {
      const { journey, markMilestone } = useTour.getState();
      if (!state.ready || JOURNEY_MILESTONES.every((milestone) => journey[milestone])) return;
      deriveJourney(state).forEach(markMilestone);
    };
    track(useApp.getState());
    return useApp.subscribe((state, before) => {
      if (state.ready !== before.ready || JOURNEY_SOURCES.some((key) => state[key] !== before[key])) track(state);
    });
  }, []);
};
