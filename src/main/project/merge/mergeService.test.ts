import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { isRunning } from '../../../../test/support/isRunning.ts';
import { testRepository } from '../testRepository.ts';
import { WorktreeService } from '../worktrees.ts';
import { MergeService } from './mergeService.ts';
import { UsersCheckout } from './usersCheckout.ts';

test('a merge brings the work, and never steps on that of the user or leaves some out', async () => {
  const { root, git, write, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  const { path } = await worktrees.create('mission/a');
  const merge = () => merges.merge('mission/a');

  writeFileSync(join(path, 'a.html'), 'a');
  expect(JSON.parse(await worktrees.status(path))).toMatchObject({ branch: 'mission/a', created: ['a.html'] });
  write('README.md', 'changed');
  write('notes.txt', 'new');
  expect((await worktrees.create('mission/b')).warning).toContain(
    'starts without 2 file(s) (README.md, notes.txt) that',
  );
  // Who hears of the user's changes takes the branch for ready.
  expect(await merge()).toMatchObject({ ok: false, message: expect.stringContaining(`${path} has 1 file(s)`) });
  commit('a.html', 'a', path);
  mkdirSync(join(path, '.evu/evidence'), { recursive: true });
  writeFileSync(join(path, '.evu/evidence/a.png'), 'a');

  const before = git('rev-parse', 'main');
  expect(await merge()).toMatchObject({
    ok: false,
    message: expect.stringContaining('has 2 file(s) (README.md, notes.txt) with uncommitted'),
  });
  expect(git('rev-parse', 'main')).toBe(before);
  const { obstacle } = await merge();
  const isSettled = () => new UsersCheckout(root).isSettled(obstacle!);
  git('checkout', 'README.md');
  expect(await isSettled()).toBe(false);
  write('.gitignore', 'notes.txt');
  expect(await isSettled()).toBe(true); // of the new file, the next merge tells
  expect(await merge()).toMatchObject({ obstacle: { files: ['.gitignore'] } });
  rmSync(join(root, '.gitignore'));
  rmSync(join(root, 'notes.txt'));

  write('.evu/memory/PROJECT.md', 'ours');
  expect(await worktrees.diff('HEAD...mission/a')).toContain('a.html');
  expect(await merge()).toEqual({ ok: true, message: 'mission/a → main', into: 'main' });
  expect(existsSync(join(root, 'a.html'))).toBe(true);
  // The mission goes on later.
  expect((await worktrees.create('mission/a')).warning).toContain('merge "main" into it in ');
  git('-C', path, 'merge', '-q', 'main');
  expect((await worktrees.create('mission/a')).warning).toBeUndefined();
  expect(await worktrees.diff('nothing')).toMatch(/^failed to generate diff: /);
});

test('a merge tells of work that the project ignores', async () => {
  const { root, git, write, commit } = testRepository();
  commit('.gitignore', 'lib/\nbuild/\n.next/\ndata/\nnode_modules/\n.env\n');
  write('data/old.js', 'old');
  const { path } = await new WorktreeService(root).create('mission/a');
  for (const folder of ['src/lib', 'src/build', 'web/build', '.next', 'data', 'node_modules/vue', '.evu/evidence']) {
    mkdirSync(join(path, folder), { recursive: true });
    writeFileSync(join(path, folder, 'new.js'), 'new');
  }
  writeFileSync(join(path, '.env'), 'KEY=secret');
  writeFileSync(join(path, 'src/main.js'), 'import "./lib/new.js"');
  writeFileSync(join(path, 'web/page.html'), 'page');
  git('-C', path, 'add', '-A');
  git('-C', path, 'commit', '-qm', 'Use a library');
  const { ok, message } = await new MergeService(root).merge('mission/a');
  expect([ok, message]).toEqual([true, expect.stringContaining('ignores them: src/build/, src/lib/. If')]);
});

test('a repository that a template has left in the branch is not merged without its files', async () => {
  const { root, git, commit } = testRepository();
  const { path } = await new WorktreeService(root).create('mission/a');
  const app = join(path, 'app');
  git('init', '-q', app);
  git('-C', app, 'config', 'user.name', 'Dev');
  git('-C', app, 'config', 'user.email', 'dev@example.com');
  commit('page.html', 'page', app);
  git('-C', path, 'add', 'app');
  git('-C', path, 'commit', '-qm', 'Create the app');
  const merges = new MergeService(root);
  expect(await merges.merge('mission/a')).toMatchObject({
    ok: false,
    message: expect.stringContaining('bring none: app.'),
  });

  git('-C', path, 'rm', '-q', '--cached', 'app');
  rmSync(join(app, '.git'), { recursive: true });
  git('-C', path, 'add', 'app');
  git('-C', path, 'commit', '-qm', 'Make it a plain folder');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
  expect(existsSync(join(root, 'app/page.html'))).toBe(true);
});

test('a merge that conflicts leaves everything as it was', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  commit('README.md', 'mission', (await worktrees.create('mission/a')).path);
  commit('README.md', 'user');
  git('checkout', '-qb', 'user');
  expect(await merges.merge('mission/a', 'main')).toMatchObject({
    ok: false,
    message: expect.stringMatching(/CONFLICT.*nothing to resolve there.*merge "main" into "mission\/a" in /s),
  });
  expect(git('status', '--porcelain', '--branch').trim()).toBe('## user');
  expect(await merges.merge('mission/a', 'nowhere')).toMatchObject({ ok: false });
  expect(await worktrees.defaultBranch()).toBe('user');

  // A lone commit has no branch to merge into, and is what a failed merge returns to.
  git('checkout', '-q', '--detach');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: false, message: expect.stringContaining('"into"') });
  expect(await merges.merge('mission/a', 'main')).toMatchObject({ ok: false });
  expect(await worktrees.defaultBranch()).toBe('HEAD');
});

test('a branch is merged once a branch of the user has all of its work', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  expect(await merges.isMerged('mission/a')).toBe(true); // there is none
  const { path } = await worktrees.create('mission/a');
  expect(await merges.isMerged('mission/a')).toBe(true);
  writeFileSync(join(path, 'a.html'), 'a');
  expect(await merges.isMerged('mission/a')).toBe(false); // not even committed
  commit('a.html', 'a', path);
  await worktrees.create('mission/b', 'mission/a'); // holds it, but is no branch of the user's
  expect(await merges.isMerged('mission/a')).toBe(false);
  git('branch', 'next');
  await merges.merge('mission/a', 'next');
  git('checkout', '-q', 'main');
  expect(await merges.isMerged('mission/a')).toBe(true);

  commit('b.html', 'b', path);
  git('merge', '-q', '--squash', 'mission/a'); // as hosts do it
  expect(await merges.isMerged('mission/a')).toBe(false);
  git('commit', '-qm', 'Pages (#12)');
  expect(await merges.isMerged('mission/a')).toBe(true);
});

test('of a project that is not there, nobody says that a branch is merged', async () => {
  const { root, git } = testRepository();
  await expect(new MergeService(join(root, 'gone')).isMerged('mission/a')).rejects.toThrow('cannot change to');
  const linked = join(root, 'linked');
  git('worktree', 'add', linked);
  renameSync(join(root, '.git'), join(root, 'elsewhere'));
  await expect(new MergeService(linked).isMerged('mission/a')).rejects.toThrow('not a git repository');
});

test('a merge lands on a branch, or does not take place', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  commit('a.html', 'a', (await worktrees.create('mission/a')).path);
  git('update-ref', 'refs/remotes/origin/main', 'main');
  expect(await merges.merge('mission/a', 'origin/main')).toMatchObject({
    ok: false,
    message: expect.stringContaining('"origin/main" is not a local branch'),
  });
  expect(git('branch', '--show-current').trim()).toBe('main');

  git('checkout', '-qb', 'v1');
  git('tag', 'v1');
  commit('b.html', 'b', (await worktrees.create('mission/b')).path);
  git('tag', 'mission/b', 'main'); // has the name of the branch, and none of its work
  expect(await merges.merge('mission/b')).toMatchObject({ ok: true, into: 'v1' });
  expect(git('ls-tree', '--name-only', 'refs/heads/v1')).toContain('b.html');

  // The user has gone to another branch meanwhile, which may be anybody's.
  const elsewhere = { ok: false, message: expect.stringContaining('"mission/a" began on "main"') };
  expect(await merges.merge('mission/a')).toMatchObject(elsewhere);
  expect(await merges.merge('mission/a', 'v1')).toMatchObject({ ok: true });
});

test.each([
  ['a rebase', 'rebase', '--exec', 'false', 'HEAD~1'],
  ['a merge', 'merge', '--no-commit', '--strategy=ours', 'mission/a'],
  ['a bisect', 'bisect', 'start', 'HEAD', 'HEAD~2'],
])('a merge waits for the user to finish %s, though no file is changed', async (what, ...command) => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  commit('a.html', 'a', (await worktrees.create('mission/a')).path);
  commit('README.md', 'second');
  commit('README.md', 'third');
  try {
    git(...command);
  } catch {} // the rebase stops with a failure
  const before = git('status') + git('rev-parse', 'main');
  for (const into of [undefined, 'main']) {
    expect(await merges.merge('mission/a', into)).toMatchObject({
      ok: false,
      message: expect.stringContaining(`in the middle of ${what}`),
    });
  }
  expect(git('status') + git('rev-parse', 'main')).toBe(before);
});

test.each([
  ['merge', 'idea'],
  ['stash', 'pop'],
])('amid conflicts of a %s of their own, the user is not told to stash, which git refuses', async (...command) => {
  const { root, git, write, commit } = testRepository();
  commit('a.html', 'a', (await new WorktreeService(root).create('mission/a')).path);
  git('checkout', '-qb', 'idea');
  commit('README.md', 'idea');
  git('checkout', '-q', 'main');
  write('README.md', 'stashed');
  git('stash');
  commit('README.md', 'second');
  expect(() => git(...command)).toThrow('Command failed');
  const { ok, message } = await new MergeService(root).merge('mission/a');
  expect([ok, message]).toEqual([false, expect.stringMatching(/in the middle of a merge|resolve the conflicts/)]);
  expect(message).not.toContain('stash');
});

test('a merge leaves no commit of the user behind that is on no branch', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  commit('a.html', 'a', (await worktrees.create('mission/a')).path);
  git('checkout', '-q', '--detach');
  commit('idea.txt', 'mine');
  expect(await merges.merge('mission/a', 'main')).toMatchObject({
    ok: false,
    message: expect.stringContaining('on no branch'),
  });
  expect(existsSync(join(root, 'idea.txt'))).toBe(true);
  git('branch', 'idea');
  expect(await merges.merge('mission/a', 'main')).toMatchObject({ ok: true });
});

test('a merge is committed, also where the user has git stop before that', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  commit('a.html', 'a', (await worktrees.create('mission/a')).path);
  git('config', 'branch.main.mergeOptions', '--no-commit --squash');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
  expect(git('ls-tree', '--name-only', 'main')).toContain('a.html');
});

test('work that an executor has done on a branch of its own is not left out', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  const { path } = await worktrees.create('mission/a');
  const refusal = (words: string) => ({ ok: false, message: expect.stringContaining(`${path} has ${words}`) });
  git('-C', path, 'checkout', '-qb', 'feature');
  writeFileSync(join(path, 'a.html'), 'a');
  expect(await merges.merge('mission/a')).toMatchObject(refusal('1 file(s)'));
  commit('a.html', 'a', path);
  expect(await merges.merge('mission/a')).toMatchObject(refusal('commits'));
  expect(await merges.merge('feature')).toMatchObject({ ok: true });
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
});

test.each(['fix', '.claude/worktrees/fix'])(
  "half-done work in a worktree within a mission's folder, %s, is not left out, and one of the user's is no matter",
  async (name) => {
    const { root, git, commit, write } = testRepository();
    git('worktree', 'add', '-q', '--detach', name);
    write(`${name}/idea.txt`, 'half-done');
    const { path } = await new WorktreeService(root).create('mission/a');
    const fix = join(path, name);
    git('-C', path, 'worktree', 'add', '-q', '--detach', fix);
    commit('page.html', 'page', fix);
    const merges = async () => (await new MergeService(root).merge('mission/a')).message;
    expect(await merges()).toMatch(/fix\/ has commits checked out that are not on "mission\/a".*worktree remove/);
    git('-C', path, 'merge', '-q', git('-C', fix, 'rev-parse', 'HEAD').trim());
    writeFileSync(join(fix, 'notes.txt'), 'half-done');
    expect(await merges()).toMatch(/fix\/ has 1 file.*: notes.txt/);
    rmSync(join(fix, 'notes.txt'));
    expect(await merges()).toBe('mission/a → main');
  },
);

test('merges of one project take turns', async () => {
  const { root, git, commit } = testRepository();
  const branches = ['a', 'b', 'c'];
  for (const branch of branches)
    commit(`${branch}.html`, branch, (await new WorktreeService(root).create(branch)).path);
  const results = await Promise.all(branches.map((branch) => new MergeService(root).merge(branch)));
  expect(results.map(({ ok }) => ok)).toEqual([true, true, true]);
  expect(git('ls-files').split('\n')).toEqual(expect.arrayContaining(['a.html', 'b.html', 'c.html']));
});

const withHook = async (name: string, script: string) => {
  const repository = testRepository();
  repository.commit('a.html', 'a', (await new WorktreeService(repository.root).create('mission/a')).path);
  writeFileSync(join(repository.root, '.git/hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return repository;
};

test('a failing checkout hook blocks no new worktree and no merge, but is not taken for a missing branch', async () => {
  const { root, git } = await withHook('post-checkout', 'exit 1');
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
  expect(existsSync((await worktrees.create('mission/b')).path)).toBe(true);
  git('branch', 'other');
  expect(await merges.merge('mission/a', 'other')).toMatchObject({ ok: true });
  expect(git('branch', '--show-current')).toMatch(/^other/);
  for (const elsewhere of ['missing', 'mission/b'])
    expect(await merges.merge('mission/a', elsewhere)).toMatchObject({ ok: false });
});

test('where a hook does not accept the message of a merge, the user can merge by hand', async () => {
  const { root, git } = await withHook('commit-msg', 'grep -q "^SHOP-" "$1" || { echo "No ticket"; exit 1; }');
  const merge = () => new MergeService(root).merge('mission/a');
  const { ok, message } = await merge();
  expect([ok, message]).toEqual([false, expect.stringMatching(/No ticket.*commit-msg hook/s)]);
  const [, ...command] = message.slice(message.indexOf('git merge --no-ff')).replace('"MESSAGE"', 'SHOP-1').split(' ');
  git(...command);
  expect(existsSync(join(root, 'a.html'))).toBe(true);
  expect(await merge()).toMatchObject({ ok: true });
});

test('where a commit can only be signed in a terminal, the user can merge there', async () => {
  const { root, git, commit } = testRepository();
  commit('a.html', 'a', (await new WorktreeService(root).create('mission/a')).path);
  git('config', 'commit.gpgsign', 'true');
  git('config', 'gpg.program', 'false');
  const { ok, message } = await new MergeService(root).merge('mission/a');
  expect([ok, message]).toEqual([false, expect.stringMatching(/could not sign.*git merge --no-ff mission\/a$/s)]);
  expect(git('status', '--porcelain')).toBe('');
});

test('what belongs on a branch that the user has in another folder, they merge there', async () => {
  const { parent, root, git, commit } = testRepository();
  commit('a.html', 'a', (await new WorktreeService(root).create('mission/a')).path);
  git('branch', 'next');
  git('worktree', 'add', '-q', join(parent, 'next'), 'next');
  const { ok, message } = await new MergeService(root).merge('mission/a', 'next');
  expect([ok, message]).toEqual([false, expect.stringMatching(/in (.+)\/next: git merge --no-ff mission\/a$/)]);
});

test.each(['pre-merge-commit', 'commit-msg'])('a merge that hangs in %s is cancelled and undone', async (hook) => {
  const { parent, root, git } = await withHook(hook, 'echo $$ > ../next; mv ../next ../pid; exec sleep 600');
  const call = new AbortController();
  const merging = new MergeService(root, call.signal).merge('mission/a');
  await expect.poll(() => existsSync(join(parent, 'pid'))).toBe(true);
  call.abort();
  expect(await merging).toMatchObject({ ok: false });
  expect(git('status', '--porcelain')).toBe('');
  await expect.poll(() => isRunning(Number(readFileSync(join(parent, 'pid'), 'utf8')))).toBe(false);
});
