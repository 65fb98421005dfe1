import { create } from 'zustand';
import type { NewPanePick } from './frame/index.ts';
import { ipcMessage } from './kit/errors.ts';
import { useApp } from './store/app.ts';
import { rememberPlace, showPane } from './store/panes.ts';
import { currentText } from './texts.ts';
import { usualAdapter } from './usualAdapter.ts';

/**
 * Opens a pane in the active workspace, for the mission in focus, and shows it; without a pick, with the default program.
 * Gives its id, and null when there is no workspace.
 */
export const createPane = async (pick?: NewPanePick): Promise<string | null> => {
  const { activeWorkspaceId, activeMissionId, settings, addPane } = useApp.getState();
  if (!activeWorkspaceId || !settings) return null;
  const isStillThere = rememberPlace();
  const pane = await evu.pane.create({
    workspaceId: activeWorkspaceId,
    adapter: pick?.adapter ?? (await usualAdapter(settings)),
    ...(pick?.model && { model: pick.model }),
    agentId: null,
    missionId: activeMissionId,
  });
  addPane(pane);
  if (isStillThere()) await showPane(pane.id);
  return pane.id;
};

/** Why the last pane could not be opened, until the person has seen it. */
export const usePaneRefusal = create<{ reason: string | null }>()(() => ({ reason: null }));

/** For a button or a key: it never fails. */
export const openNewPane = async (pick?: NewPanePick): Promise<void> => {
  const pressed = document.activeElement;
  const reason = await createPane(pick).then((paneId) => {
    if (!paneId) return currentText()('settings.loginNoWorkspace');
    // The keyboard goes to the new pane, unless the person has turned to something else meanwhile.
    if (pressed instanceof HTMLElement && document.activeElement === pressed) pressed.blur();
    return null;
  }, ipcMessage);
  usePaneRefusal.setState({ reason });
};
