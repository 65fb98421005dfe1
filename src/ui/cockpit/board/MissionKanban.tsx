/** The cards of the mission. */
export function MissionKanban() {
  return null;
}
