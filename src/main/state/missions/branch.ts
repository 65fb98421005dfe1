import type { Mission } from '@halvek/shared/domain/mission';
import { WorktreeService } from '../../project/worktrees.ts';

/** The mission's own branch, when the project still lacks work of it. */
export const unmergedBranch = async (
  { worktree: branch }: Pick<Mission, 'worktree'>,
  workspacePath: string | undefined,
): Promise<string | null> => {
  if (!branch || !workspacePath) return null;
  const isMerged = await new WorktreeService(workspacePath).isMerged(branch).catch((error: unknown) => {
    console.error(`[missions] whether "${branch}" is merged is unknown, so its maestro has to look:`, error);
    return false;
  });
  return isMerged ? null : branch;
};

/** Work that lies in the branch's folder and is not committed to it: what to do about it, for the maestro. */
export const workBesideBranch = async (
  { worktree: branch }: Pick<Mission, 'worktree'>,
  workspacePath: string | undefined,
): Promise<string | null> => {
  if (!branch || !workspacePath) return null;
  return new WorktreeService(workspacePath).workBeside(branch).catch(() => null); // the repository is gone, or damaged
};
