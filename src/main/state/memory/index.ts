import type { MemoryScope } from '@halvek/shared/domain/memory';
import { ProjectMemoryHistoryService } from '../../project/memory/history.ts';
import { KnownFacts } from '../../project/memory/known.ts';
import { ProjectMemoryService } from '../../project/memory/service.ts';
import type { StateContext } from '../core/context.ts';

/** The notes that agents keep under a key, and the memory of a project. */
export interface Memory {
  /** The key is unique over all missions of a workspace: a second write replaces the entry with its scope. */
  setMemory(key: string, value: string, scope: MemoryScope, missionId: string | null): void;
  /** The memory of this workspace or the active one; null without one. The context engine learns of what it writes. */
  projectMemory(workspaceId?: string | null): ProjectMemoryService | null;
  projectMemoryHistory(workspaceId?: string | null): ProjectMemoryHistoryService | null;
  /** A new maestro of the mission knows this text of the project's memory, and nothing else. */
  beginsWith(missionId: string, text: string): void;
  /** What the mission's maestro knows of it; undefined when none has begun. */
  knownTo(missionId: string | null): KnownFacts | undefined;
}

export const createMemory = ({ state, store, now }: StateContext<'missions' | 'observers' | 'workspaces'>): Memory => {
  const workspaceOf = (workspaceId?: string | null) =>
    state.workspaces.findWorkspace(workspaceId ?? store.snapshot.activeWorkspaceId);

  const known = new Map<string, KnownFacts>();

  return {
    setMemory(key, value, scope, missionId) {
      const { memory } = store.snapshot;
      const workspaceId = state.missions.findMission(missionId)?.workspaceId ?? store.snapshot.activeWorkspaceId;
      const written = { key, value, scope, missionId, workspaceId: workspaceId ?? undefined, updatedAt: now() };
      const entry = memory.find((known) => known.key === key && known.workspaceId === written.workspaceId);
      if (entry) Object.assign(entry, written);
      else memory.push(written);
      store.changed({ show: [], save: { memory: 'all' } });
      state.observers.memorySet(written);
    },

    projectMemory(id) {
      const workspace = workspaceOf(id);
      if (!workspace) return null;
      const service = new ProjectMemoryService(workspace.path);
      service.onChange((tree) => state.observers.projectMemoryChanged(workspace, tree));
      return service;
    },

    projectMemoryHistory(id) {
      const workspace = workspaceOf(id);
      return workspace ? new ProjectMemoryHistoryService(workspace.path) : null;
    },

    beginsWith(missionId, text) {
      const facts = new KnownFacts();
      facts.add(text);
      known.set(missionId, facts);
    },
    knownTo: (missionId) => known.get(missionId ?? ''),
  };
};
