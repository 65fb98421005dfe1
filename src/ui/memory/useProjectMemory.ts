import type { ProjectMemoryCommit, ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { useCallback, useEffect, useRef, useState } from 'react';
import { errorText } from '../kit/index.ts';
import { loadHistory } from './tree.ts';

interface Shown {
  tree: ProjectMemoryTree | null;
  /** null: the present. */
  viewing: ProjectMemoryCommit | null;
  loading: boolean;
  error: string | null;
}

/** The memory of one workspace, now or as a commit has left it. Of loads that overlap, the last one asked counts. */
export const useProjectMemory = (workspaceId: string | undefined) => {
  const [shown, setShown] = useState<Shown>({ tree: null, viewing: null, loading: Boolean(workspaceId), error: null });
  const [history, setHistory] = useState<ProjectMemoryCommit[]>([]);
  const latest = useRef(0);

  const fetchVersion = useCallback(
    (viewing: ProjectMemoryCommit | null) => {
      if (!workspaceId) return;
      const own = ++latest.current;
      const settle = (result: Partial<Shown>) =>
        own === latest.current && setShown((old) => ({ ...old, ...result, loading: false }));
      (viewing ? evu.projectMemory.readAt(viewing.hash, workspaceId) : evu.projectMemory.read(workspaceId)).then(
        (tree) => settle({ tree, viewing }),
        (failure: unknown) => settle({ error: errorText(failure) }),
      );
      if (!viewing) void loadHistory(workspaceId).then(setHistory);
    },
    [workspaceId],
  );
  useEffect(() => fetchVersion(null), [fetchVersion]);

  const loadSnapshot = (commit: ProjectMemoryCommit | null) => {
    setShown((old) => ({ ...old, loading: true, error: null }));
    fetchVersion(commit);
  };
  return { ...shown, history, loadSnapshot, loadPresent: () => loadSnapshot(null) };
};
