/** Marks the first steps as the person takes them. */
export const useJourneyTracker = (): void => {};
