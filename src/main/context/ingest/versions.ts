/**
 * The versions of a file for which a fact holds: what the speaker saw, in its own worktree, and what the file has become by
 * its work on the same card since. Only another version than these makes the fact stale.
 */
import { join } from 'node:path';
import { type Git, joinVersions, missingFrom, projectFoldersOf, versionsIn } from '../graph/gitPaths.ts';
import { GONE } from '../store/contract.ts';
import type { SqliteContextStore } from '../store/sqliteStore.ts';
import { workspaceFoldersOf } from './paths.ts';

/** Where somebody works: in the workspace's folder, or in a worktree of it. */
export interface Place {
  workspaceId: string;
  workspacePath: string;
  paneId: string | null;
  cwd: string;
}

const MOST_FACTS = 1000;

export type FileVersions = ReturnType<typeof createFileVersions>;

export const createFileVersions = (store: SqliteContextStore, git: Git) => {
  const places = new Map<string, Place>();
  /** The panes that have worked on the same card. */
  const colleagues = new Map<string, Set<string>>();
  /** Who has written a file last, by its path as the tool gave it. */
  const writers = new Map<string, { paneId: string; at: number }>();

  const withColleagues = (paneId: string) =>
    new Set([paneId, ...[...colleagues.values()].filter((panes) => panes.has(paneId)).flatMap((panes) => [...panes])]);

  /** Whether somebody else than these panes has written the file last, and since then. */
  const isByOthers = (paneIds: ReadonlySet<string>, folder: string, path: string, since: number) =>
    [path, join(folder, path)].some((name) => {
      const last = writers.get(name);
      return last !== undefined && last.at > since && !paneIds.has(last.paneId);
    });

  return {
    isOfOthers: (paneId: string, folder: string, path: string, since = -Infinity) =>
      isByOthers(withColleagues(paneId), folder, path, since),

    /** Gives whether that is news. */
    notePaneOfCard(missionId: string, cardId: string, paneId: string): boolean {
      const key = `${missionId}:${cardId}`;
      const panes = colleagues.get(key) ?? new Set();
      const isNews = !panes.has(paneId);
      colleagues.set(key, panes.add(paneId));
      return isNews;
    },

    noteWrite(paneId: string, path: string, at: number): void {
      writers.set(path, { paneId, at });
    },

    async seenBy(place: Place, paths: readonly string[]): Promise<Map<string, string | null>> {
      if (place.paneId) places.set(place.paneId, place);
      const [folder = place.cwd] = await workspaceFoldersOf(place.cwd, place.workspacePath, git);
      const seen = await versionsIn([place.workspacePath, folder], paths, git);
      const deleted = await missingFrom(
        [folder],
        paths.filter((path) => seen.get(path)),
      );
      // The graph may be older than the last commit: nothing is stale the moment it is said.
      const inGraph = store.fileHashes(place.workspaceId, paths);
      return new Map(
        paths.map((path) => [
          path,
          joinVersions([seen.get(path), inGraph.get(path), deleted.includes(path) ? GONE : null]),
        ]),
      );
    },

    /** For a text that does not tell where its author works: in the workspace, or in any worktree of it. */
    async seenAnywhere(workspaceId: string, workspacePath: string, paths: readonly string[]) {
      if (paths.length === 0) return new Map<string, string | null>();
      const folders = await projectFoldersOf(workspacePath, git);
      const seen = await versionsIn([workspacePath, ...folders], paths, git);
      const inGraph = store.fileHashes(workspaceId, paths);
      return new Map(paths.map((path) => [path, joinVersions([seen.get(path), inGraph.get(path)])]));
    },

    /** Whatever the pane has made of the files by now, its own facts about them still hold. */
    async follow(paneId: string, place = places.get(paneId)): Promise<void> {
      if (!place) return;
      const paneIds = withColleagues(paneId);
      const facts = store.findFacts({ workspaceId: place.workspaceId, paneIds: [...paneIds], limit: MOST_FACTS });
      const [folder = place.cwd] = await workspaceFoldersOf(place.cwd, place.workspacePath, git);
      const own = facts.flatMap(({ id, files, validFrom }) =>
        files.flatMap(({ path }) => (isByOthers(paneIds, folder, path, validFrom) ? [] : [{ id, path }])),
      );
      const versions = await versionsIn([folder], [...new Set(own.map(({ path }) => path))], git);
      for (const { id, path } of own) store.addFileVersions(id, path, versions.get(path)?.split(' ') ?? []);
    },

    forget: (paneId: string) => void places.delete(paneId),
  };
};
