import { type Mission, MISSION_ENDED } from '@halvek/shared/domain/mission';
import type { Workspace } from '@halvek/shared/domain/workspace';
import { MergeService } from '../../project/merge/mergeService.ts';
import { WorktreeService } from '../../project/worktrees.ts';

type Owner = Pick<Mission, 'id' | 'worktree'>;

/** The mission's own branch, when the project still lacks work of it. */
export const unmergedBranch = async (
  { id, worktree }: Owner,
  workspacePath: string | undefined,
): Promise<string | null> => {
  if (!worktree || !workspacePath) return null;
  const branch = await new WorktreeService(workspacePath).presentName(worktree, id).catch(() => worktree); // told below
  const isMerged = await new MergeService(workspacePath).isMerged(branch).catch((error: unknown) => {
    console.error(`[missions] whether "${branch}" is merged is unknown, so its maestro has to look:`, error);
    return false;
  });
  return isMerged ? null : branch;
};

/** Work that lies in the branch's folder and is not committed to it: what to do about it, for the maestro. */
export const workBesideBranch = async (
  { id, worktree }: Owner,
  workspacePath: string | undefined,
): Promise<string | null> => {
  if (!worktree || !workspacePath) return null;
  return new WorktreeService(workspacePath)
    .presentName(worktree, id)
    .then((branch) => new MergeService(workspacePath).workBeside(branch))
    .catch(() => null); // the repository is gone, or damaged
};

interface Projects {
  missions: readonly Pick<Mission, 'workspaceId' | 'worktree' | 'status'>[];
  workspaces: readonly Pick<Workspace, 'id' | 'path'>[];
}

/** A killed app can leave the user's checkout in the middle of a mission's merge. */
export const undoUnfinishedMerges = async ({ missions, workspaces }: Projects): Promise<void> => {
  const merging = missions.filter(({ worktree, status }) => worktree && !MISSION_ENDED.includes(status));
  const ids = new Set(merging.map(({ workspaceId }) => workspaceId));
  for (const { id, path } of workspaces) {
    if (!ids.has(id)) continue;
    await new MergeService(path).undoUnfinishedMerge().catch((error: unknown) => {
      console.error(`[missions] a merge in ${path} may be half done:`, error); // the next merge tells the maestro
    });
  }
};
