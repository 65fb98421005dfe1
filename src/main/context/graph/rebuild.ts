/** Reads a project anew and replaces its stored graph. */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { GONE } from '../store/contract.ts';
import type { SqliteContextStore } from '../store/sqliteStore.ts';
import { buildFileGraph } from './build.ts';
import { type Git, missingFrom, projectFoldersOf } from './gitPaths.ts';

interface GraphTask {
  workspaceId: string;
  workspacePath: string;
}

/** Gives the commit whose graph is now stored whole; null when git has not told all of it. Fails when it is aborted. */
export type RebuildGraph = (task: GraphTask, signal: AbortSignal) => Promise<string | null>;

export const rebuildHere =
  (
    store: Pick<SqliteContextStore, 'replaceFileGraph' | 'filesOfFacts' | 'renameFactFiles' | 'renameEpisodeFiles'>,
    git: Git,
  ): RebuildGraph =>
  async ({ workspaceId, workspacePath }, signal) => {
    const { head, files, edges, renamed } = await buildFileGraph(workspacePath, git, signal);
    signal.throwIfAborted();
    store.renameFactFiles(workspaceId, renamed);
    store.renameEpisodeFiles(workspaceId, renamed);
    // What the graph lacks may still lie in a mission's worktree, or be none of git's business.
    const listed = new Set(files.map(({ path }) => path));
    const others = store.filesOfFacts(workspaceId).filter((path) => !listed.has(path));
    const gone = await missingFrom([workspacePath, ...(await projectFoldersOf(workspacePath, git))], others);
    const known = [...files, ...gone.map((path) => ({ path, size: 0, language: null, blobHash: GONE }))];
    await store.replaceFileGraph(workspaceId, null, known, edges, signal);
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
