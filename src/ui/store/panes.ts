import { useApp } from './app.ts';
import { mayClosePanes } from './unsavedPages.ts';

/** False when the person would rather keep it. */
export const closePane = async (paneId: string): Promise<boolean> => {
  if (!(await mayClosePanes(({ id }) => id === paneId))) return false;
  await evu.pane.close(paneId);
  useApp.getState().removePane(paneId);
  return true;
};

/**
 * To be called when the person asks for something that takes a while. The answer tells whether they are still there, or in
 * the cockpit: what comes late must not take them from another place, where they may be writing.
 */
export const rememberPlace = (): (() => boolean) => {
  const before = useApp.getState();
  return () => {
    const { screen, activeWorkspaceId, activeMissionId } = useApp.getState();
    return (
      (screen === before.screen || screen === 'cockpit') &&
      activeWorkspaceId === before.activeWorkspaceId &&
      activeMissionId === before.activeMissionId
    );
  };
};

/** Brings a pane of the project in view to the front, whatever screen and mission stand before it. */
export const showPane = async (paneId: string): Promise<void> => {
  const { panes, patch } = useApp.getState();
  if (!panes.some(({ id }) => id === paneId)) patch({ panes: (await evu.app.snapshot()).panes }); // its push is late
  const { activeWorkspaceId, activeMissionId, maximizedPaneId, ...app } = useApp.getState();
  const pane = app.panes.find(({ id }) => id === paneId);
  if (pane?.workspaceId !== activeWorkspaceId) return; // closed, or the person has gone to another project
  if (pane.engine !== 'halvek' && pane.missionId !== activeMissionId) app.setActiveMission(pane.missionId);
  app.setCockpitTab('terminals');
  app.setScreen('cockpit');
  if (maximizedPaneId && maximizedPaneId !== paneId) app.toggleMaximize(maximizedPaneId); // it would hide this one
  app.focusPane(paneId);
  // In a full grid, it may lie below the others.
  requestAnimationFrame(() => document.getElementById(`cell-${paneId}`)?.scrollIntoView({ block: 'nearest' }));
};
