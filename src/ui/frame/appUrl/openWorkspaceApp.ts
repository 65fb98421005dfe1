import { parseBrowserError } from '../../kit/index.ts';
import { rememberPlace, showPane } from '../../store/panes.ts';
import { useAppUrlPrompt } from './prompt.ts';

/** Opens the running app of a workspace in a browser pane. Where that fails, the person is asked for its address. */
export const openWorkspaceApp = async (workspaceId: string, missionId: string | null): Promise<boolean> => {
  const isStillThere = rememberPlace();
  try {
    const { paneId } = await evu.browser.openApp({ workspaceId, missionId });
    if (isStillThere()) await showPane(paneId);
    return true;
  } catch (failure) {
    const { code, message } = parseBrowserError(failure);
    const { show } = useAppUrlPrompt.getState();
    if (code === 'NO_APP_URL') show(workspaceId, 'missing', { retry: true });
    else show(workspaceId, 'error', { error: message, retry: true });
    return false;
  }
};
