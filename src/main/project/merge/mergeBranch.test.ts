import { existsSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { testRepository } from '../testRepository.ts';
import { WorktreeService } from '../worktrees.ts';
import { MergeService } from './mergeService.ts';

/** A branch that adds a file, changes one and removes one. */
const withBranch = async () => {
  const repository = testRepository();
  const { root, git, commit } = repository;
  commit('style/page.css', 'old');
  commit('old.html', 'old');
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  const { path } = await worktrees.create('mission/a');
  commit('pages/new.html', 'new', path);
  commit('style/page.css', 'new', path);
  git('-C', path, 'rm', '-q', 'old.html');
  git('-C', path, 'commit', '-qm', 'Remove the old page');
  return {
    ...repository,
    path,
    merges,
    merge: () => merges.merge('mission/a'),
    hook: (name: string, script: string) =>
      writeFileSync(join(root, '.git/hooks', name), `#!/bin/sh\n${script}\n`, { mode: 0o755 }),
    /** Whether a merge waits to be finished, and all that git sees changed. */
    checkout: () => ({
      isMerging: existsSync(join(root, '.git/MERGE_HEAD')),
      changes: git('status', '--porcelain', '--untracked-files=all'),
      files: git('ls-files').trim().split('\n'),
    }),
  };
};
const BEFORE = { isMerging: false, changes: '', files: ['README.md', 'old.html', 'style/page.css'] };
const AFTER = { isMerging: false, changes: '', files: ['README.md', 'pages/new.html', 'style/page.css'] };

test('what only the user has is never replaced, though git ignores it', async () => {
  const { root, path, git, write, merge, commit } = await withBranch();
  write('.git/info/exclude', 'node_modules/\n.env\ncache\n');
  write('node_modules/left/index.js', 'mine'); // newer than the branch
  write('.env', 'KEY=only-copy');
  write('cache', 'a file, where the branch has a folder');
  symlinkSync(join(root, 'node_modules'), join(path, 'node_modules'));
  for (const [name, text] of Object.entries({ '.env': 'KEY=changeme', 'cache/page.html': 'x' })) {
    write(`../shop-worktrees/mission-a/${name}`, text);
  }
  git('-C', path, 'add', '--force', '.');
  git('-C', path, 'commit', '-qm', 'Run the tests');
  expect(await merge()).toMatchObject({ ok: false, message: expect.stringMatching(/: \.env, cache, node_modules\. /) });
  expect(readFileSync(join(root, '.env'), 'utf8')).toBe('KEY=only-copy');

  git('-C', path, 'rm', '-rq', '--cached', '.env', 'cache', 'node_modules');
  git('-C', path, 'commit', '-qm', 'Leave them out');
  expect(await merge()).toMatchObject({ ok: true });
  expect(existsSync(join(root, 'node_modules/left/index.js'))).toBe(true);

  // What the project itself has may change its kind.
  git('-C', path, 'rm', '-rq', 'style');
  commit('style', 'a file now', path);
  expect(await merge()).toMatchObject({ ok: true });
});

const MEMORY = '.evu/memory/PROJECT.md';
test.each([
  ['project memory that git does not have', MEMORY, 'main', null],
  ['project memory that is not committed', MEMORY, 'next', 'add'],
  ['settings that git was told to overlook', 'settings.ini', 'main', '--assume-unchanged'],
  ['settings that it was told to skip', 'settings.ini', 'main', '--skip-worktree'],
])('a merge keeps %s', async (_what, file, target, known) => {
  const { root, path, git, write, commit, merges } = await withBranch();
  if (known) commit(file, 'one\ntwo\n');
  git('branch', 'next');
  if (target === 'next') commit(file, 'one\ntwo\nthree\n');
  else commit(file, 'one\ntwo\nfour\n', path);
  if (known?.startsWith('--')) git('update-index', known, file);
  write(file, 'one\n'); // as if a full disk had cut it
  expect(await merges.merge('mission/a', target)).toMatchObject({
    ok: false,
    message: expect.stringContaining(file),
  });
  expect(readFileSync(join(root, file), 'utf8')).toBe('one\n');
  expect(git('branch', '--show-current')).toBe('main\n');
});

test('a merge waits while another program changes the checkout', async () => {
  const { root, merge, checkout } = await withBranch();
  const lock = join(root, '.git/index.lock');
  writeFileSync(lock, '');
  setTimeout(() => rmSync(lock), 500);
  expect(await merge()).toMatchObject({ ok: true });
  expect(checkout()).toEqual(AFTER);
});

test('a merge that could not be undone is told, and undone before the next one', async () => {
  const { root, merge, checkout, hook } = await withBranch();
  hook('pre-merge-commit', 'touch .git/index.lock; exit 1');
  expect(await merge()).toMatchObject({ ok: false, message: expect.stringMatching(/not be undone.*index\.lock/s) });
  rmSync(join(root, '.git/index.lock'));
  hook('pre-merge-commit', 'echo "No tests" >&2; exit 1');
  const { ok, message } = await merge();
  expect([ok, message]).toEqual([false, expect.stringMatching(/^No tests\nNothing was merged, and nothing is left/)]);
  expect(checkout()).toEqual(BEFORE);
});

test('a merge is undone when git was killed while it wrote, and the files are cut', async () => {
  const { parent, root, path, git, merge, checkout, commit } = await withBranch();
  const [filter, stop] = [join(parent, 'filter'), join(parent, 'stop')];
  // A full disk leaves the same behind.
  const cut = 'printf half > pages/new.html; : > README.md; rm old.html; kill -9 $PPID';
  writeFileSync(filter, `#!/bin/sh\n[ -f ${stop} ] && { ${cut}; }\ncat\n`, { mode: 0o755 });
  git('config', 'filter.stop.smudge', filter);
  commit('.gitattributes', '*.stop filter=stop', path);
  commit('pages/new.html', 'half and whole', path);
  commit('README.md', 'The shop', path);
  commit('z.stop', 'x', path);
  writeFileSync(stop, '');
  expect(await merge()).toMatchObject({ ok: false });
  expect(existsSync(join(root, '.git/index.lock'))).toBe(false);
  expect(checkout()).toEqual(BEFORE);
  rmSync(stop);
  expect(await merge()).toMatchObject({ ok: true });
});

test('a merge in whose middle the app was killed is undone at the next start', async () => {
  const { root, git, merges, checkout } = await withBranch();
  await merges.undoUnfinishedMerge();
  git('merge', '-q', '--no-commit', '--no-ff', 'mission/a');
  await merges.undoUnfinishedMerge();
  expect(checkout().isMerging).toBe(true); // it is the user's
  writeFileSync(join(root, '.git/evu-merge'), git('rev-parse', 'mission/a').trim());
  await merges.undoUnfinishedMerge();
  expect(checkout()).toEqual(BEFORE);
});

test('what the user does while a hook runs is theirs', async () => {
  const { root, git, merge, hook } = await withBranch();
  const edit = 'echo mine > README.md; git add README.md; echo idea > idea.txt; printf n > style/page.css';
  hook('pre-merge-commit', `${edit}; exit 1`);
  expect(await merge()).toMatchObject({ ok: false });
  expect(git('status', '--porcelain')).toBe('M  README.md\n M style/page.css\n?? idea.txt\n');
  expect(readFileSync(join(root, 'style/page.css'), 'utf8')).toBe('n');
});

test('a branch whose merge was committed without its files does not count as merged, and can be brought again', async () => {
  const { path, git, merge, merges, checkout } = await withBranch();
  git('merge', '-q', '--no-commit', '--no-ff', 'mission/a');
  git('read-tree', '-u', '--reset', 'HEAD');
  git('commit', '-qm', 'Finish the merge');
  expect(await merges.isMerged('mission/a')).toBe(false);
  const { ok, message } = await merge();
  const [, remedy] = /"git (rebase .*?)"/.exec(message)!;
  expect(ok).toBe(false);
  // By somebody else: within the same second, git would make the very same commits again.
  git('-C', path, '-c', 'user.name=Agent', ...remedy!.split(' '));
  expect(await merge()).toMatchObject({ ok: true });
  expect(checkout()).toEqual(AFTER);
  expect(await merges.isMerged('mission/a')).toBe(true);
});

/** Puts a script before git, which sees each call first. */
const withScriptedGit = async <T>(parent: string, script: string, work: () => Promise<T>): Promise<T> => {
  writeFileSync(join(parent, 'git'), `#!/bin/sh\nPATH=$\{PATH#*:}\n${script}\nexec git "$@"\n`, { mode: 0o755 });
  vi.stubEnv('PATH', `${parent}:${process.env['PATH']}`);
  try {
    return await work();
  } finally {
    vi.unstubAllEnvs();
  }
};

test('a conflict that the user is solving is theirs, whatever one of ours has left or is about to do', async () => {
  const { parent, root, git, commit, merge, merges } = await withBranch();
  for (const [branch, text] of [
    ['mine', 'mine'],
    ['main', 'ours'],
  ] as const) {
    if (branch === 'mine') git('checkout', '-qb', branch);
    else git('checkout', '-q', branch);
    commit('README.md', text);
    commit('notes.txt', text);
  }
  const begin = `cd '${root}' && git merge -q mine; echo solved > notes.txt; git add notes.txt`;
  const solving = () => git('status', '--porcelain');
  const asBegun = 'UU README.md\nM  notes.txt\n';

  const early = `case "$*" in *" merge --no-ff "*) (${begin}) >&2;; esac`;
  expect(await withScriptedGit(parent, early, merge)).toMatchObject({ ok: false });
  expect(solving()).toBe(asBegun);

  const afterNextStart = async () => {
    writeFileSync(join(root, '.git/evu-merge'), git('rev-parse', 'mission/a').trim());
    await merges.undoUnfinishedMerge();
    return [solving(), existsSync(join(root, '.git/evu-merge'))];
  };
  expect(await afterNextStart()).toEqual([asBegun, false]);
  git('merge', '--abort');
  expect(() => git('cherry-pick', 'mine')).toThrow('could not apply');
  expect(await afterNextStart()).toEqual(['AA notes.txt\n', false]);
});

test('a merge never lands on a branch to which the user switches meanwhile', async () => {
  const { parent, root, git, commit, merge, merges, checkout, hook } = await withBranch();
  git('switch', '-qc', 'draft');
  commit('draft.txt', 'half');
  const draft = checkout();
  git('switch', '-q', 'main');
  const refused = (words: string) => ({ ok: false, message: expect.stringContaining(words) });

  // Git frees its lock a moment before it moves HEAD.
  git('read-tree', '-m', '-u', 'main', 'draft');
  setTimeout(() => git('symbolic-ref', 'HEAD', 'refs/heads/draft'), 300);
  expect(await merge()).toMatchObject(refused('"mission/a" began on "main", but the user has "draft"'));
  expect(checkout()).toEqual(draft);

  const mergeDuringSwitch = (moment: string, into?: string) => {
    git('switch', '-q', 'main');
    const script = `case "$*" in *" ${moment} "*) git -C '${root}' switch -q draft 2>/dev/null;; esac`;
    return withScriptedGit(parent, script, () => merges.merge('mission/a', into));
  };
  for (const [moment, into] of [
    ['merge-tree', undefined],
    ['merge --no-ff', undefined],
    ['merge --no-ff', 'main'],
  ] as const) {
    expect(await mergeDuringSwitch(moment, into)).toMatchObject(refused('switched from "main" to "draft"'));
    expect(checkout()).toEqual(draft);
  }

  const back = `case "$*" in *" branch --show-current"*) git -C '${root}' switch -q main 2>/dev/null;; esac`;
  git('switch', '-q', 'main');
  const away = `case "$*" in *" merge --no-ff "*) git -C '${root}' switch -q draft 2>/dev/null;; esac`;
  expect(await withScriptedGit(parent, `${away}; ${back}`, merge)).toMatchObject(
    refused('"main" does not have the merge'),
  );
  git('branch', '-f', 'draft', 'draft^');

  hook('post-merge', 'echo staged > draft.txt; git add draft.txt; echo newer > draft.txt');
  expect(await mergeDuringSwitch('merge --no-ff')).toMatchObject(refused('they have gone on there'));
  expect(git('show', ':draft.txt')).toBe('staged\n');
  git('reset', '-q', '--hard', 'HEAD^');
  hook('post-merge', '');

  commit('style/page.css', 'in conflict with the mission');
  expect(await mergeDuringSwitch('merge --no-ff')).toMatchObject(refused('switched from "main" to "draft"'));
  expect(checkout()).toEqual(draft);

  git('switch', '-q', 'main');
  const once = `[ -e '${parent}/away' ] || { touch '${parent}/away'; git -C '${root}' switch -q draft 2>/dev/null; }`;
  const awayForAMoment = `case "$*" in *"%(HEAD)%(objectname)"*) ${once};; esac; ${back}`;
  expect(await withScriptedGit(parent, awayForAMoment, merge)).toMatchObject({ ok: true });
  expect(checkout()).toEqual(AFTER);
});

test('what the user commits while a merge fails does not pass for that merge', async () => {
  const { parent, path, root, git, merge, merges } = await withBranch();
  // Git has met the lock of their "git add", and leaves its note that a merge is under way to their "git commit".
  const fails =
    'git rev-parse mission/a > .git/MERGE_HEAD; printf no-ff > .git/MERGE_MODE; echo "error: Unable to write index." >&2';
  const commits = 'echo mine > mine.txt; git add mine.txt; git commit -qm Mine';
  const once = `[ -e '${root}/mine.txt' ] || { cd '${root}'; ${fails}; ${commits}; exit 1; }`;
  const script = `case "$*" in *" merge --no-ff "*) ${once};; esac`;
  const { ok, message } = await withScriptedGit(parent, script, merge);
  expect([ok, message]).toEqual([false, expect.stringContaining('has none of its changes')]);
  expect(await merges.isMerged('mission/a')).toBe(false);
  git('-C', path, '-c', 'user.name=Agent', .../"git (rebase .*?)"/.exec(message)![1]!.split(' '));
  expect(await merge()).toMatchObject({ ok: true });
  expect(git('ls-files').trim().split('\n')).toEqual(['README.md', 'mine.txt', 'pages/new.html', 'style/page.css']);
});

test.each([
  ['about to be replaced', ''],
  ['staged before', 'git reset -q;'],
])('what the user commits while a merge fails stays in their files: %s', async (_, restoresIndex) => {
  const { parent, root, git, merge, checkout } = await withBranch();
  // As git does when it finds their change.
  const putsBack = `git read-tree --reset -u HEAD^; ${restoresIndex} echo "Merge with strategy ort failed." >&2; exit 2`;
  const once = `grep -q mine README.md || { echo mine > README.md; git commit -qam Mine; ${putsBack}; }`;
  const script = `case "$*" in *" merge --no-ff "*) cd '${root}'; ${once};; esac`;
  expect(await withScriptedGit(parent, script, merge)).toMatchObject({ ok: true });
  expect(checkout()).toEqual(AFTER);
  expect([readFileSync(join(root, 'README.md'), 'utf8'), git('show', 'HEAD:README.md')]).toEqual(['mine\n', 'mine\n']);
});

test.each(['HEAD^', 'theirs'])('what the user takes out of a commit stays staged: reset --soft %s', async (target) => {
  const { parent, root, git, merge, commit } = await withBranch();
  git('branch', 'theirs', git('commit-tree', '-p', 'HEAD', '-m', 'On the server', 'HEAD^{tree}').trim());
  commit('mine.txt', 'mine');
  const once = `git diff --cached --quiet && git reset -q --soft ${target}`;
  const script = `case "$*" in *" merge --no-ff "*) (cd '${root}'; ${once});; esac`;
  expect(await withScriptedGit(parent, script, merge)).toMatchObject({ ok: false });
  expect(git('status', '--porcelain')).toBe('A  mine.txt\n');
});

test('an older git merges as well', async () => {
  const { parent, merge, checkout, commit } = await withBranch();
  commit('README.md', 'changed since');
  const old = 'case "$*" in *merge-tree*) exit 129;; esac';
  expect(await withScriptedGit(parent, old, merge)).toMatchObject({ ok: true });
  expect(checkout()).toEqual(AFTER);
});

test('what an executor commits while a merge begins is not part of it, nor left behind by its undo', async () => {
  const { parent, path, git, write, merge, checkout, hook } = await withBranch();
  write('.git/info/exclude', '.env');
  write('.env', 'KEY=only-copy');
  hook('pre-merge-commit', 'exit 1');
  const late = `cd '${path}' && echo KEY=changeme > .env && git add -f .env && git commit -qm Late`;
  const script = `case "$*" in *" merge --no-ff "*) (${late});; esac`;
  expect(await withScriptedGit(parent, script, merge)).toMatchObject({ ok: false });
  expect(git('ls-tree', '--name-only', 'mission/a')).toContain('.env');
  expect(checkout()).toEqual(BEFORE);
  expect(readFileSync(join(parent, 'shop/.env'), 'utf8')).toBe('KEY=only-copy');
});
