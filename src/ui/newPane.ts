import type { AdapterId } from '@halvek/shared/domain/adapter';
import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import { backendAdapter, resolveMaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Settings } from '@halvek/shared/ipc/settings';
import { create } from 'zustand';
import type { NewPanePick } from './frame/index.ts';
import { ipcMessage } from './kit/errors.ts';
import { useApp } from './store/app.ts';
import { currentText } from './texts.ts';

/**
 * The program of a pane for which none was picked. "claude" is what the settings begin with, so where Claude Code is not
 * ready, it gives way to the maestro's program, or else to the first one that is.
 */
const usualAdapter = async ({ defaultAdapter, maestro, maestroModel }: Settings): Promise<AdapterId> => {
  if (defaultAdapter !== 'claude') return defaultAdapter;
  const known = useApp.getState().clis;
  const clis = known.length > 0 ? known : await evu.app.detectClis().catch(() => []);
  if (clis.some((cli) => cli.adapter === 'claude' && isCliUsable(cli))) return defaultAdapter;
  const { backend } = resolveMaestroBackend(maestro, clis, maestroModel);
  const leader = backend === null || backend === 'mock' ? resolveMaestroBackend('auto', clis).backend : backend;
  return (leader && backendAdapter(leader)) ?? defaultAdapter;
};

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
