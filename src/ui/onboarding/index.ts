export { CockpitOnboardingExperience } from './CockpitOnboardingExperience.tsx';
export { TelemetryConsentGate } from './TelemetryConsentGate.tsx';
export { selectShouldAutoStart, useTour } from './tour.ts';
