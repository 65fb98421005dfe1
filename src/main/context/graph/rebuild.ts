/** Reads a project anew and replaces its stored graph. */
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { fileGraphStore } from '../store/fileGraph.ts';
import { buildFileGraph } from './build.ts';
import type { Git } from './gitPaths.ts';

export interface GraphTask {
  workspaceId: string;
  workspacePath: string;
}

/** Gives the commit whose graph is now stored whole; null when git has not told all of it. Fails when it is aborted. */
export type RebuildGraph = (task: GraphTask, signal: AbortSignal) => Promise<string | null>;

export const rebuildHere =
  (store: Pick<ReturnType<typeof fileGraphStore>, 'replaceFileGraph'>, git: Git): RebuildGraph =>
  async ({ workspaceId, workspacePath }, signal) => {
    const { head, files, edges } = await buildFileGraph(workspacePath, git, signal);
    await store.replaceFileGraph(workspaceId, null, files, edges, signal);
    return head;
  };

/** On a thread of its own: a large project is seconds of work, and this thread carries every key press. */
export const rebuildOnThread =
  (dbPath: string): RebuildGraph =>
  async (task, signal) => {
    const worker = new Worker(new URL('./thread.ts', import.meta.url), { workerData: { ...task, dbPath } });
    const stop = () => worker.postMessage('stop');
    signal.addEventListener('abort', stop);
    let head: string | null = null;
    worker.on('message', (built: string | null) => (head = built));
    try {
      await once(worker, 'exit');
      return head;
    } finally {
      signal.removeEventListener('abort', stop);
    }
  };
