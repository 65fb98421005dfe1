import { expect, test } from 'vitest';
import { testRepository } from '../../project/testRepository.ts';
import { WorktreeService } from '../../project/worktrees.ts';
import { unmergedBranch, workBesideBranch } from './branch.ts';

test('a branch that somebody has renamed still has to be merged', async () => {
  const { root, git, commit } = testRepository();
  const mission = { id: 'a', worktree: 'mission/login' };
  const owner = { mission: mission.id, branch: null, taken: [] };
  const { path } = await new WorktreeService(root).create(mission.worktree, 'HEAD', owner);
  commit('login.html', 'login', path);
  git('-C', path, 'branch', '-m', 'feature/SHOP-12');
  expect(await unmergedBranch(mission, root)).toBe('feature/SHOP-12');
  expect(await workBesideBranch(mission, root)).toBeNull();
  await new WorktreeService(root).merge('feature/SHOP-12');
  expect(await unmergedBranch(mission, root)).toBeNull();
});
