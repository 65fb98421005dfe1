import { expect, test } from 'vitest';
import { MergeService } from '../../project/merge/mergeService.ts';
import { testRepository } from '../../project/testRepository.ts';
import { WorktreeService } from '../../project/worktrees.ts';
import { unmergedBranch, workBesideBranch } from './branch.ts';

test('a branch that somebody has renamed still has to be merged', async () => {
  const { root, git, commit } = testRepository();
  const mission = { id: 'a', worktree: 'mission/login' };
  const owner = { mission: mission.id, branch: null, taken: [] };
  const worktrees = new WorktreeService(root);
  const { path } = await worktrees.create(mission.worktree, 'HEAD', owner);
  commit('login.html', 'login', path);
  git('-C', path, 'branch', '-m', 'feature/SHOP-12');
  expect(await unmergedBranch(mission, root)).toBe('feature/SHOP-12');
  expect(await workBesideBranch(mission, root)).toBeNull();
  // A maestro that asks for its branch once more gets that one, no second.
  const again = await worktrees.create(mission.worktree, 'HEAD', { ...owner, branch: mission.worktree });
  expect(again).toMatchObject({ branch: 'feature/SHOP-12', path });
  await new MergeService(root).merge('feature/SHOP-12');
  expect(await unmergedBranch(mission, root)).toBeNull();
  // By then, another mission may have got the old name.
  const other = await worktrees.create(mission.worktree, 'HEAD', { mission: 'b', branch: null, taken: [] });
  expect(other.branch).toBe('mission/login');
  commit('more.html', 'more', path);
  expect(await unmergedBranch(mission, root)).toBe('feature/SHOP-12');
});
