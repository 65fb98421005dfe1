/** The panes of the mission, or the free ones. */
export function PaneGrid() {
  return null;
}
