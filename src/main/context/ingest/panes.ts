/** When a pane closes, its cards learn what it has cost and which files it has touched. */
import { gateOf } from '@halvek/shared/domain/boardGate';
import type { ContextTouchedFile } from '@halvek/shared/domain/contextEngine/knowledge';
import { touchedFiles } from '../graph/gitPaths.ts';
import type { Hooks, Ingestion } from './ingestion.ts';
import { pathsFromToolUse, relativizeAll, workspaceFoldersOf } from './paths.ts';

export const paneHooks = ({
  store,
  git,
  queue,
  workspacePaths,
  versions,
  commits,
}: Ingestion): Hooks<'onPaneToolUse' | 'onPaneClosed'> => {
  /** By pane and by the path as its tool gave it; the later use counts. */
  const paneFilesTouched = new Map<string, Map<string, ContextTouchedFile>>();

  return {
    // Nothing is written yet, so it needs no turn in the queue, and wakes no screen.
    onPaneToolUse({ paneId, tool, detail, at }) {
      for (const file of pathsFromToolUse(tool, detail)) {
        if (file.mode === 'write') versions.noteWrite(paneId, file.path, at);
        paneFilesTouched.set(paneId, (paneFilesTouched.get(paneId) ?? new Map()).set(file.path, file));
      }
      commits.noteCommand(paneId, detail, at);
    },

    onPaneClosed({ workspaceId, missionId, pane: { id, cwd, agentId, metrics }, cardIds, at }) {
      const used = [...(paneFilesTouched.get(id)?.values() ?? [])];
      paneFilesTouched.delete(id);
      const workspacePath = workspacePaths.get(workspaceId);
      // At once, as its worktree may go next.
      if (workspacePath) {
        queue(() =>
          versions.follow(id, { workspaceId, workspacePath, paneId: id, cwd }).finally(() => versions.forget(id)),
        );
      }
      // Who checks the work of others commits nothing.
      const ownCommits = async () => (gateOf(agentId) ? [] : commits.atClose(id, cwd));
      if (!missionId || cardIds.length === 0) return queue(ownCommits);
      const { usd: costUsd, requests, contextPeak } = metrics;
      queue(async () => {
        const [changed, committed, folders] = await Promise.all([
          touchedFiles(cwd, git),
          ownCommits(),
          workspaceFoldersOf(cwd, workspacePaths.get(workspaceId), git),
        ]);
        const files = relativizeAll(folders, cwd, [
          ...used,
          ...changed.filter(({ path }) => !versions.isOfOthers(id, cwd, path)),
          ...committed,
        ]);
        for (const cardId of cardIds) {
          const episode = store.getEpisodeByCard(missionId, cardId);
          if (!episode) continue;
          // In this order: the episode as it was read would undo what the files add.
          store.upsertEpisode({ ...episode, costUsd, requests, contextPeak, finishedAt: episode.finishedAt ?? at });
          store.addEpisodeFiles(episode.id, files);
        }
      });
    },
  };
};
