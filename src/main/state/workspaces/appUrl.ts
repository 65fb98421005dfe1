/** The address of a project's running app, and the browser panes that open on it. */
import { parseTypedUrl } from '@halvek/shared/values';
import type { StateContext } from '../core/context.ts';
import { PaneError } from '../core/errors.ts';
import type { WorkspaceApp } from './index.ts';

type Uses = 'panes' | 'requireBrowser' | 'runningServices' | 'workspaces';

/** Finds the web servers that the panes' programs have started. */
export interface RunningServicesPort {
  list(): readonly { status: string; missionId: string | null; kind: string; url: string }[];
}

/** "localhost:3000" gives "http://localhost:3000/". */
export const normalizeAppUrl = (text: string): string => {
  const url = parseTypedUrl(text, 'http');
  if (!url) throw new PaneError('BAD_APP_URL', `"${text.trim()}" is not a valid URL.`);
  if (url.protocol !== 'http:' && url.protocol !== 'https:') {
    throw new PaneError('BAD_APP_URL', 'The app URL must be http:// or https://.');
  }
  return url.href;
};

export const createWorkspaceApp = ({ state, store }: StateContext<Uses>): WorkspaceApp => {
  const openPane = async (workspaceId: string, missionId: string | null, url: string) => {
    const browser = state.requireBrowser();
    const request = { workspaceId, adapter: 'browser', missionId, byPerson: true } as const;
    const { id: paneId } = await state.panes.createPane(request);
    try {
      const page = await browser.find(paneId)?.load(url);
      return { paneId, url: page?.ok ? page.url : url };
    } catch (error) {
      console.error(`[workspaces] ${url} did not open in pane ${paneId}:`, error);
      return { paneId, url }; // the pane is there, and its address bar works
    }
  };

  const firstWorkspacePreviewUrl = (workspaceId: string) => {
    const missions = store.snapshot.missions.filter((mission) => mission.workspaceId === workspaceId);
    const running = (state.runningServices?.list() ?? []).filter(
      ({ status, missionId }) => status === 'up' && missions.some(({ id }) => id === missionId),
    );
    return (running.find(({ kind }) => kind === 'web') ?? running[0])?.url ?? null;
  };

  return {
    firstWorkspacePreviewUrl,

    setWorkspaceAppUrl(workspaceId, appUrl) {
      const workspace = state.workspaces.requireWorkspace(workspaceId);
      if (appUrl?.trim()) workspace.appUrl = normalizeAppUrl(appUrl);
      else delete workspace.appUrl;
      state.workspaces.pushWorkspaces();
      return { appUrl: workspace.appUrl ?? null };
    },

    async openWorkspaceApp(workspaceId, missionId) {
      const { appUrl } = state.workspaces.requireWorkspace(workspaceId);
      state.requireBrowser();
      const url = appUrl ?? firstWorkspacePreviewUrl(workspaceId);
      if (!url) {
        throw new PaneError('NO_APP_URL', 'This workspace has no app URL and no running preview was detected.');
      }
      const isOwn = store.snapshot.missions.some(
        (mission) => mission.id === missionId && mission.workspaceId === workspaceId,
      );
      return openPane(workspaceId, isOwn ? missionId : null, url);
    },

    async openUrlInBrowserPane(workspaceId, url) {
      state.workspaces.requireWorkspace(workspaceId);
      state.requireBrowser();
      if (!/^https?:\/\//i.test(url)) throw new PaneError('BAD_URL', 'only http(s) URLs open in a browser pane');
      return openPane(workspaceId, null, url);
    },
  };
};
