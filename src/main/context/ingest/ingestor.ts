/** Turns what happens in the app into the project's memory. A hook only queues; nobody waits for it. */
import type { IngestHooks } from '../contract.ts';
import { type Git, revParse } from '../graph/gitPaths.ts';
import { type RebuildGraph, rebuildHere } from '../graph/rebuild.ts';
import type { SqliteContextStore } from '../store/sqliteStore.ts';
import { cardHooks } from './cards.ts';
import { createCommits } from './commits.ts';
import type { Ingestion } from './ingestion.ts';
import { memoryHooks } from './memory.ts';
import { paneHooks } from './panes.ts';
import { createQueue } from './queue.ts';
import { createFileVersions, type FileVersions } from './versions.ts';

export interface ContextIngestor {
  hooks: IngestHooks;
  versions: Pick<FileVersions, 'seenBy'>;
  /** The store was emptied: a graph under way is given up, and those of the open workspaces are built anew. */
  startOver(): void;
  /** Gives up the graphs, and writes all else that waits. */
  stop(): Promise<void>;
}

export const createIngestor = (
  store: SqliteContextStore,
  git: Git,
  now: () => number,
  onChanged: () => void,
  rebuildGraph: RebuildGraph = rebuildHere(store, git),
): ContextIngestor => {
  const logError = (hook: string, error: unknown) => {
    const detail = `${hook}: ${error instanceof Error ? error.message : String(error)}`;
    store.logEvent({ at: now(), kind: 'error', workspaceId: null, missionId: null, detail, hits: null });
  };
  const queue = createQueue((error) => logError('ingest', error), onChanged);
  /** Apart, so that no report waits for a large project to be read. */
  const graphQueue = createQueue((error) => logError('onWorkspaceOpened.fileGraph', error), onChanged);
  const flush = async () => {
    await queue.flush(); // what it writes can ask for a graph
    await graphQueue.flush();
  };
  const workspacePaths = new Map<string, string>();
  const versions = createFileVersions(store, git);
  const lastDocsByCard = new Map<string, string>();
  let graphs = new AbortController();

  const queueGraph = (workspaceId: string, workspacePath: string) => {
    const { signal } = graphs;
    const rebuild = async () => {
      signal.throwIfAborted();
      const head = await revParse('HEAD', workspacePath, git);
      if (head && head === store.graphHead(workspaceId)) return;
      const isRepository = head ?? (await revParse('--git-dir', workspacePath, git)); // there may be no commit yet
      if (!isRepository) return store.replaceFileGraph(workspaceId, null, [], [], signal);
      signal.throwIfAborted();
      const built = await rebuildGraph({ workspaceId, workspacePath }, signal);
      signal.throwIfAborted();
      store.setGraphHead(workspaceId, built);
    };
    graphQueue.add(() =>
      rebuild().catch((error: unknown) => {
        if (!signal.aborted) throw error;
      }),
    );
  };

  const onWorkspaceOpened: IngestHooks['onWorkspaceOpened'] = ({ workspaceId, workspacePath, at }) => {
    workspacePaths.set(workspaceId, workspacePath);
    queue.add(() => store.upsertWorkspace(workspaceId, workspacePath, at));
    queueGraph(workspaceId, workspacePath);
  };

  const ingestion: Ingestion = {
    store,
    git,
    queue: queue.add,
    workspacePaths,
    versions,
    commits: createCommits(git, versions),
    appStartedAt: now(),
  };
  return {
    hooks: {
      ...cardHooks(ingestion, lastDocsByCard),
      ...paneHooks(ingestion),
      ...memoryHooks(ingestion),
      onWorkspaceOpened,
      flush,
    },
    versions,
    startOver() {
      graphs.abort();
      graphs = new AbortController();
      lastDocsByCard.clear();
      for (const [workspaceId, workspacePath] of workspacePaths)
        onWorkspaceOpened({ workspaceId, workspacePath, at: now() });
    },
    stop() {
      graphs.abort();
      return flush();
    },
  };
};
