import { create } from 'zustand';
import type { NewPanePick } from './frame/index.ts';
import { ipcMessage } from './kit/errors.ts';
import { useApp } from './store/app.ts';
import { currentText } from './texts.ts';
import { usualAdapter } from './usualAdapter.ts';

/**
 * Opens a pane in the active workspace, for the mission in focus; without a pick, with the default program. Gives its id,
 * and null when there is no workspace.
 */
export const createPane = async (pick?: NewPanePick): Promise<string | null> => {
  const { activeWorkspaceId, activeMissionId, settings, addPane } = useApp.getState();
  if (!activeWorkspaceId || !settings) return null;
  const pane = await evu.pane.create({
    workspaceId: activeWorkspaceId,
    adapter: pick?.adapter ?? (await usualAdapter(settings)),
    ...(pick?.model && { model: pick.model }),
    agentId: null,
    missionId: activeMissionId,
  });
  addPane(pane);
  // In a full grid it comes below the others.
  requestAnimationFrame(() => document.getElementById(`cell-${pane.id}`)?.scrollIntoView({ block: 'nearest' }));
  return pane.id;
};

/** Why the last pane could not be opened, until the person has seen it. */
export const usePaneRefusal = create<{ reason: string | null }>()(() => ({ reason: null }));

/** The keyboard goes to the pane that the person has opened, unless they have turned to something else meanwhile. */
const goTo = (paneId: string, before: Element | null) => {
  const { maximizedPaneId, toggleMaximize, focusPane } = useApp.getState();
  if (maximizedPaneId) toggleMaximize(maximizedPaneId); // it would hide the new one
  if (before instanceof HTMLElement && document.activeElement === before) before.blur();
  focusPane(paneId);
};

/** For a button or a key: it never fails. */
export const openNewPane = async (pick?: NewPanePick): Promise<void> => {
  const before = document.activeElement;
  const reason = await createPane(pick).then((paneId) => {
    if (!paneId) return currentText()('settings.loginNoWorkspace');
    goTo(paneId, before);
    return null;
  }, ipcMessage);
  usePaneRefusal.setState({ reason });
};
