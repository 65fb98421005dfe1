import { rmSync } from 'node:fs';
import { expect, test } from 'vitest';
import { testRepository } from '../testRepository.ts';
import { WorktreeService } from '../worktrees.ts';
import { MergeService } from './mergeService.ts';

/** What the maestro is told to have run: already when the mission goes on, and again by a refused merge. */
const adviceIn = (...messages: (string | undefined)[]) => {
  const [command, ...others] = messages.map((message) => /"git (rebase [^"]+)"/.exec(message!)?.[1]);
  for (const other of others) expect(other).toBe(command);
  return command!.split(' ');
};
/** By somebody else: within the same second, git would make the very same commits again. */
const BY_AGENT = ['-c', 'user.name=Agent'];

/** The user takes the keys out of their last commit. The mission is not merged with them, and its agents do as they are told. */
const amendWithoutKeys = async ({ root, git, write }: ReturnType<typeof testRepository>, code: string) => {
  rmSync(`${root}/keys.txt`, { force: true });
  write('code.js', code);
  git('add', '-A');
  git('commit', '-q', '--amend', '-m', 'Write code');
  const { path, warning } = await new WorktreeService(root).create('mission/a');
  const { ok, message } = await new MergeService(root).merge('mission/a');
  expect([ok, git('ls-files')]).toEqual([false, 'README.md\ncode.js\n']);
  git('-C', path, ...BY_AGENT, ...adviceIn(message, warning));
};

test('work whose merge was reverted is not left out of the next merge, and comes back on request', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  const { path } = await worktrees.create('mission/a');
  const merge = () => merges.merge('mission/a');
  commit('page.html', 'page', path);
  expect(await merge()).toMatchObject({ ok: true });
  const merged = git('rev-parse', 'HEAD').trim();
  commit('code.js', 'code');
  git('-C', path, 'merge', '-q', 'main'); // from then on, the branch looks like the user's
  commit('page.html', 'better page', path);
  git('revert', '--no-edit', '-m', '1', merged);

  const { warning } = await worktrees.create('mission/a');
  const { ok, message } = await merge();
  expect([ok, git('ls-files')]).toEqual([false, 'README.md\ncode.js\n']);
  git('-C', path, ...BY_AGENT, ...adviceIn(message, warning));
  expect(await merge()).toMatchObject({ ok: true });
  expect([git('ls-files'), git('show', 'HEAD:page.html')]).toEqual(['README.md\ncode.js\npage.html\n', 'better page']);

  // Without any advice needed: the user has taken the revert back by themselves.
  git('revert', '--no-edit', '-m', '1', 'HEAD');
  git('revert', '--no-edit', 'HEAD');
  expect(await merge()).toMatchObject({ ok: true });
});

test('a fix that only removes some of the reverted work does not pass for the rest', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  const { path } = await worktrees.create('mission/a');
  commit('page.html', 'page', path);
  commit('debug.js', 'debug', path);
  await merges.merge('mission/a');
  git('revert', '--no-edit', '-m', '1', 'HEAD');
  git('-C', path, 'rm', '-q', 'debug.js');
  git('-C', path, 'commit', '-qm', 'Remove what was left in');
  expect(await merges.isMerged('mission/a')).toBe(false);
});

test('a release that was rolled back keeps no mission from being merged', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  git('branch', 'release');
  commit('code.js', 'code');
  const { path } = await worktrees.create('mission/a');
  commit('page.html', 'page', path);
  git('checkout', '-q', 'release');
  git('merge', '-q', '--no-ff', '--no-edit', 'main');
  git('revert', '--no-edit', '-m', '1', 'HEAD');
  git('checkout', '-q', 'main');
  git('merge', '-q', '--no-edit', '-s', 'ours', 'release');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
});

test('a merge brings back nothing that the user has taken out of a commit below the branch', async () => {
  const repository = testRepository();
  const { root, git, commit } = repository;
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  commit('keys.txt', 'secret');
  const { path } = await worktrees.create('mission/a');
  commit('page.html', 'page', path);
  await amendWithoutKeys(repository, 'code');
  expect((await worktrees.create('mission/a')).warning).toBeUndefined();
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
  expect(git('ls-files')).toBe('README.md\ncode.js\npage.html\n');

  // The same changes in new commits, as after a pull that rebases, are no reason to refuse.
  commit('local.js', 'local');
  const second = await worktrees.create('mission/b');
  commit('b.html', 'b', second.path);
  git('commit', '-q', '--amend', '-m', 'Another name');
  expect(await merges.merge('mission/b')).toMatchObject({ ok: true });
});

test('nor does it bring back what the branch has taken over since it began', async () => {
  const repository = testRepository();
  const { root, git, commit } = repository;
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  const { path } = await worktrees.create('mission/a');
  commit('keys.txt', 'secret');
  git('-C', path, 'merge', '-q', 'main');
  commit('page.html', 'page', path);
  for (const code of ['code', 'better code']) {
    await amendWithoutKeys(repository, code);
    git('branch', '-M', 'trunk');
  }
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
  expect(git('ls-files')).toBe('README.md\ncode.js\npage.html\n');

  // What the user drops with a merge of the mission may be wanted again: nobody is told to throw it away.
  git('-C', path, 'merge', '-q', 'trunk');
  commit('b.html', 'b', path);
  git('reset', '-q', '--hard', 'HEAD^');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
  expect(git('ls-files')).toBe('README.md\nb.html\ncode.js\npage.html\n');
});
