import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { testRepository } from '../testRepository.ts';
import { UsersCheckout } from './usersCheckout.ts';

/** What the user was asked, and whether they have done it. */
const asked = async (root: string) => {
  const checkout = new UsersCheckout(root);
  const obstacle = (await checkout.obstacle())!;
  return { ...obstacle, isSettled: () => checkout.isSettled(obstacle) };
};

test('who has only begun to commit has not done it', async () => {
  const { root, git, write } = testRepository();
  write('drafts/a.txt', 'a');
  write('drafts/b.txt', 'b');
  const { files, isSettled } = await asked(root);
  expect(files).toEqual(['drafts/']);
  git('add', 'drafts');
  expect(await isSettled()).toBe(false);
  const staged = await asked(root);
  git('reset', '-q');
  expect(await staged.isSettled()).toBe(false);
  git('add', 'drafts');
  git('commit', '-qm', 'Add drafts');
  expect(await isSettled()).toBe(true);
});

test('a rebase puts their files aside only for its own time, and once it is over, others are no matter', async () => {
  const { root, git, write, commit } = testRepository();
  git('checkout', '-qb', 'idea');
  commit('page.html', 'idea');
  git('checkout', '-q', 'main');
  commit('page.html', 'main');
  write('README.md', 'changed');
  const { isSettled } = await asked(root);
  expect(() => git('rebase', '--autostash', 'idea')).toThrow('Command failed');
  expect(await isSettled()).toBe(false);
  const amid = await asked(root);
  expect(amid.message).toContain('in the middle of a rebase');
  git('rebase', '--abort');
  expect(await amid.isSettled()).toBe(true);
  expect(await isSettled()).toBe(false);
});

test('what their own git is writing at the moment is no uncommitted work', async () => {
  const { root, write } = testRepository();
  const checkout = new UsersCheckout(root);
  for (const look of [() => checkout.obstacle(), () => checkout.lackOfNewBranch()]) {
    write('.git/index.lock', '');
    write('README.md', 'the other branch');
    const looking = look();
    setTimeout(() => {
      write('README.md', 'shop');
      rmSync(join(root, '.git/index.lock'));
    }, 1000);
    expect(await looking).toBe(null);
  }
});

test('files that git calls changed in each fresh clone are settled in the one way that helps', async () => {
  const { root, git, write, commit } = testRepository();
  commit('run.bat', 'echo\r\n');
  commit('.gitattributes', '*.bat text');
  write('run.bat', 'echo\r\n'); // its new time has git look at it again
  const { message, isSettled } = await asked(root);
  git('stash', '-q');
  expect(await isSettled()).toBe(false);
  const [, args = ''] = /"git (add --renormalize .)"/.exec(message)!;
  git(...args.split(' '));
  git('commit', '-qm', 'Store the line ends as agreed');
  expect(await isSettled()).toBe(true);
  write('run.bat', 'echo more');
  expect((await asked(root)).message).not.toContain('renormalize');
});
