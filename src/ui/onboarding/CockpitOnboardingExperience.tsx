/** The guided tour of the cockpit and the list of first steps. */
export function CockpitOnboardingExperience() {
  return null;
}
