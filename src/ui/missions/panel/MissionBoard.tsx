/** The mission in focus: brief, plan, cost and actions. */
export function MissionBoard() {
  return null;
}
