import { randomUUID } from 'node:crypto';
import path from 'node:path';
import { BUSY_MISSION } from '@halvek/shared/domain/mission';
import type { Workspace } from '@halvek/shared/domain/workspace';
import type { WorkspaceCloseResult } from '@halvek/shared/ipc/records';
import type { StateContext } from '../core/context.ts';
import type { Change } from '../core/store.ts';
import { say } from '../texts.ts';
import type { WorkspaceList } from './index.ts';

type Uses = 'halvek' | 'notify' | 'observers' | 'panes' | 'tasks';

const newWorkspace = (folder: string, now: number): Workspace => ({
  id: randomUUID(),
  path: folder,
  name: path.basename(folder) || folder,
  createdAt: now,
  lastOpenedAt: now,
  skillReviewOfferedAt: null,
  figmaSources: [],
  supabaseConnections: [],
  vercelConnections: [],
});

export const createWorkspaceList = ({ state, store, now }: StateContext<Uses>): WorkspaceList => {
  const { snapshot } = store;
  const changed = (save: Change['save']) => store.changed({ show: ['workspaces', 'activeWorkspaceId'], save });
  const pushWorkspaces = () => changed({ workspaces: 'all' });
  const pushActiveWorkspace = () => store.changed({ show: ['activeWorkspaceId'], save: { meta: 'all' } });
  const findWorkspace: WorkspaceList['findWorkspace'] = (workspaceId) =>
    snapshot.workspaces.find(({ id }) => id === workspaceId);
  const requireWorkspace = (workspaceId: string) => {
    const workspace = findWorkspace(workspaceId);
    if (!workspace) throw new Error(`workspace ${workspaceId} not found`);
    return workspace;
  };

  const missionsOf = (workspaceId: string) =>
    snapshot.missions.filter((mission) => mission.workspaceId === workspaceId);

  /** What no pane works on any more can be taken up again later. */
  const releaseTasks = (workspaceId: string) => {
    const missionIds = new Set(missionsOf(workspaceId).map(({ id }) => id));
    for (const task of snapshot.tasks.filter(({ missionId }) => missionIds.has(missionId))) {
      const isUnfinished = task.status === 'running' || task.status === 'blocked';
      if (!isUnfinished && task.assignedPaneId === null) continue;
      if (isUnfinished) Object.assign(task, { status: 'pending', result: null });
      task.assignedPaneId = null;
      state.tasks.taskChanged(task);
    }
  };

  const mayClose = ({ id, closed }: Workspace) => {
    if (closed) return false;
    const busy = missionsOf(id).find(({ status }) => BUSY_MISSION.includes(status));
    if (!busy) return true;
    state.notify(say('workspaceBusy', { name: busy.name }), 'warn');
    return false;
  };

  const closeResult = (): WorkspaceCloseResult => {
    const { workspaces, activeWorkspaceId, panes, tasks } = snapshot;
    return { workspaces, activeWorkspaceId, panes, tasks };
  };

  return {
    pushWorkspaces,
    pushActiveWorkspace,
    findWorkspace,
    requireWorkspace,

    openWorkspace(folder) {
      const at = now();
      let workspace = snapshot.workspaces.find((known) => known.path === folder);
      if (workspace) {
        delete workspace.closed;
        workspace.lastOpenedAt = at;
      } else {
        workspace = newWorkspace(folder, at);
        snapshot.workspaces.push(workspace);
      }
      snapshot.activeWorkspaceId = workspace.id;
      state.observers.workspaceOpened(workspace);
      snapshot.onboarded = true;
      changed({ workspaces: 'all', meta: 'all' });
      return snapshot;
    },

    renameWorkspace(workspaceId, name) {
      requireWorkspace(workspaceId).name = name;
      pushWorkspaces();
    },

    activateWorkspace(workspaceId) {
      if (findWorkspace(workspaceId)) {
        snapshot.activeWorkspaceId = workspaceId;
        pushActiveWorkspace();
      }
      return { activeWorkspaceId: snapshot.activeWorkspaceId };
    },

    async closeWorkspace(workspaceId) {
      const workspace = findWorkspace(workspaceId);
      if (!workspace || !mayClose(workspace)) return closeResult();
      const openedAt = workspace.lastOpenedAt;
      state.halvek?.onWorkspaceClosed(workspaceId);
      await state.panes.closePanesWhere((pane) => pane.workspaceId === workspaceId);
      // Meanwhile it may have been opened again, a mission may have begun, or another close was faster.
      if (workspace.lastOpenedAt !== openedAt || !mayClose(workspace)) return closeResult();

      releaseTasks(workspaceId);
      workspace.closed = true;
      if (snapshot.activeWorkspaceId === workspaceId) {
        snapshot.activeWorkspaceId = snapshot.workspaces.find(({ closed }) => !closed)?.id ?? null;
      }
      changed({ workspaces: 'all', meta: 'all' });
      return closeResult();
    },

    stampSkillReviewOffered(workspaceId) {
      const workspace = requireWorkspace(workspaceId);
      workspace.skillReviewOfferedAt = now();
      pushWorkspaces();
      return workspace;
    },
  };
};
