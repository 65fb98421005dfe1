/** Reads a project anew and replaces its stored graph. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { GONE } from '../store/contract.ts';
import type { SqliteContextStore } from '../store/sqliteStore.ts';
import { buildFileGraph } from './build.ts';
import { type Git, ignoredAmong, missingFrom, projectFoldersOf } from './gitPaths.ts';
import { renamedSince } from './renames.ts';

interface GraphTask {
  workspaceId: string;
  workspacePath: string;
}

/** Gives the commit whose graph is now stored whole; null when git has not told all of it. Fails when it is aborted. */
export type RebuildGraph = (task: GraphTask, signal: AbortSignal) => Promise<string | null>;

type Store = Pick<
  SqliteContextStore,
  'fileHashes' | 'filesOfFacts' | 'graphHead' | 'renameEpisodeFiles' | 'renameFactFiles' | 'replaceFileGraph'
>;

/** Of the files that facts tell of, those that are no longer there. */
const goneFiles = async (store: Store, { workspaceId, workspacePath }: GraphTask, known: Set<string>, git: Git) => {
  const unlisted = store.filesOfFacts(workspaceId).filter((path) => !known.has(path));
  const absent = await missingFrom([workspacePath], unlisted);
  const ignored = await ignoredAmong(absent, workspacePath); // what a build makes comes and goes
  const missing = absent.filter((path) => !ignored.has(path));
  // What the project never had may still lie on a mission's branch. What it had is gone, though an older branch has it.
  const before = store.fileHashes(workspaceId, missing);
  const [had, never] = [missing.filter((path) => before.has(path)), missing.filter((path) => !before.has(path))];
  return [...had, ...(await missingFrom(await projectFoldersOf(workspacePath, git), never))];
};

export const rebuildHere =
  (store: Store, git: Git): RebuildGraph =>
  async (task, signal) => {
    const { workspaceId, workspacePath } = task;
    const { head, files, edges } = await buildFileGraph(workspacePath, git, signal);
    const known = new Set(files.map(({ path }) => path));
    const before = store.graphHead(workspaceId);
    if (before) {
      const renamed = await renamedSince(before, { workspacePath, known }, git, signal);
      signal.throwIfAborted();
      store.renameFactFiles(workspaceId, renamed);
      store.renameEpisodeFiles(workspaceId, renamed);
    }
    const gone = await goneFiles(store, task, known, git);
    const all = [...files, ...gone.map((path) => ({ path, size: 0, language: null, blobHash: GONE }))];
    await store.replaceFileGraph(workspaceId, null, all, edges, signal);
    return head;
  };

/** What the other process says at its end. */
export type Rebuilt = { head: string | null } | { failure: string };

/** In a process of its own: a large project is seconds of work, and our event loop carries every key press. */
export const rebuildApart =
  (dbPath: string): RebuildGraph =>
  async ({ workspaceId, workspacePath }, signal) => {
    const child = fork(new URL('./rebuildProcess.ts', import.meta.url), [dbPath, workspaceId, workspacePath]);
    const stop = () => child.connected && child.send('stop');
    signal.addEventListener('abort', stop);
    let rebuilt = { failure: 'The process that reads the project has ended early.' } as Rebuilt;
    child.on('message', (message: Rebuilt) => (rebuilt = message));
    try {
      await once(child, 'exit');
    } finally {
      signal.removeEventListener('abort', stop);
    }
    if ('failure' in rebuilt) throw new Error(rebuilt.failure);
    return rebuilt.head;
  };
