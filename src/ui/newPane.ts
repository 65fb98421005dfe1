import { create } from 'zustand';
import type { NewPanePick } from './frame/index.ts';
import { ipcMessage } from './kit/errors.ts';
import { useApp } from './store/app.ts';
import { currentText } from './texts.ts';

/**
 * Opens a pane in the active workspace, for the mission in focus; without a pick, with the default program. False when
 * there is no workspace.
 */
export const createPane = async (pick?: NewPanePick): Promise<boolean> => {
  const { activeWorkspaceId, activeMissionId, settings, addPane } = useApp.getState();
  if (!activeWorkspaceId || !settings) return false;
  const pane = await evu.pane.create({
    workspaceId: activeWorkspaceId,
    adapter: pick?.adapter ?? settings.defaultAdapter,
    ...(pick?.model && { model: pick.model }),
    agentId: null,
    missionId: activeMissionId,
  });
  addPane(pane);
  // In a full grid it comes below the others.
  requestAnimationFrame(() => document.getElementById(`cell-${pane.id}`)?.scrollIntoView({ block: 'nearest' }));
  return true;
};

/** Why the last pane could not be opened, until the person has seen it. */
export const usePaneRefusal = create<{ reason: string | null }>()(() => ({ reason: null }));

/** For a button or a key: it never fails. */
export const openNewPane = async (pick?: NewPanePick): Promise<void> => {
  const reason = await createPane(pick).then(
    (isOpen) => (isOpen ? null : currentText()('settings.loginNoWorkspace')),
    ipcMessage,
  );
  usePaneRefusal.setState({ reason });
};
