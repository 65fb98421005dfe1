/** The missions of the workspace. */
export function MissionSidebar() {
  return null;
}
