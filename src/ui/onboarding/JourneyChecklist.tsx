/** The first steps that the person has taken, and those to come. */
export function JourneyChecklist() {
  return null;
}
