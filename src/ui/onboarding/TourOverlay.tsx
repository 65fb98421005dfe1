/** The current step of the tour, beside what it explains. */
export function TourOverlay() {
  return null;
}
