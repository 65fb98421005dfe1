import { useApp } from './app.ts';
import { missionAtWork } from './missionAtWork.ts';

/**
 * Keeps the mission in focus to the workspace in view. Otherwise a new pane of one project would work for a mission of
 * another, whose panel would stand beside an empty grid.
 */
export const keepMissionInWorkspace = (): (() => void) => {
  const left = new Map<string | null, string | null>(); // what each workspace showed when the person went elsewhere
  return useApp.subscribe((state, before) => {
    const { activeWorkspaceId: workspaceId, activeMissionId, missions, panes, setActiveMission } = state;
    if (workspaceId === before.activeWorkspaceId && missions === before.missions) return;
    // A mission that was just created comes into focus before its record arrives: an unknown one stays.
    const mission = missions.find(({ id }) => id === activeMissionId);
    if (workspaceId === before.activeWorkspaceId) {
      if (!mission && before.missions.some(({ id }) => id === activeMissionId)) setActiveMission(null);
      return;
    }
    left.set(before.activeWorkspaceId, before.activeMissionId);
    if (activeMissionId !== null && (!mission || mission.workspaceId === workspaceId)) return;
    const next = left.has(workspaceId) ? left.get(workspaceId) : missionAtWork(panes, workspaceId);
    setActiveMission(missions.find(({ id }) => id === next)?.id ?? null);
  });
};
