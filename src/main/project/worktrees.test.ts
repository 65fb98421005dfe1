import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { runGit } from './git.ts';
import { MergeService } from './merge/mergeService.ts';
import { testRepository } from './testRepository.ts';
import { WorktreeService } from './worktrees.ts';

test('a branch gets one folder beside the project, and keeps its commits when the folder is lost', async () => {
  const { parent, root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const path = join(parent, 'shop-worktrees', 'mission-login');
  const [first, second] = await Promise.all([worktrees.create('mission/login'), worktrees.create('mission/login')]);
  expect(first).toEqual({ branch: 'mission/login', path, head: git('rev-parse', 'main').trim() });
  expect(second).toEqual(first);

  commit('login.html', 'x', path);
  rmSync(path, { recursive: true }); // git still lists it
  expect(await worktrees.folderOf('mission/login')).toBe(path);
  expect((await worktrees.create('mission/login')).head).toBe(git('rev-parse', 'mission/login').trim());
  expect(existsSync(join(path, 'login.html'))).toBe(true);

  git('worktree', 'remove', path);
  expect((await worktrees.create('mission/login')).head).toBe(git('rev-parse', 'mission/login').trim());
  expect((await worktrees.create('main')).path).toBe(root);
  await expect(worktrees.create('--force')).rejects.toThrow('branch "--force" starts with "-"');

  git('worktree', 'add', '-q', '--detach', join(parent, 'look'));
  const drive = join(parent, 'a\ndrive');
  git('worktree', 'add', '-q', '-b', 'mine', drive);
  expect(await worktrees.folderOf('mine')).toBe(drive);
  rmSync(drive, { recursive: true });
  await expect(worktrees.create('mine')).rejects.toThrow('which does not exist');
});

test('a folder that git was killed in while it filled it is made anew, and what agents did there is kept', async () => {
  const { parent, root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  commit('.gitattributes', '*.png filter=stored');
  commit('logo.png', 'logo');
  git('config', 'filter.stored.smudge', 'kill -9 0');
  await expect(worktrees.create('mission/a')).rejects.toThrow('Preparing worktree');
  const path = join(parent, 'shop-worktrees/mission-a');
  expect(existsSync(path)).toBe(false);

  await expect(runGit(root, ['worktree', 'add', path, 'mission/a'])).rejects.toThrow('Preparing'); // and the app with it
  writeFileSync(join(path, 'work.html'), 'work');
  expect(await worktrees.isWhole(path)).toBe(false);
  git('config', 'filter.stored.smudge', 'cat');
  expect(await worktrees.create('mission/a')).toMatchObject({
    path,
    warning: expect.stringContaining(`${path}-2: have`),
  });
  expect(git('-C', path, 'status', '--porcelain')).toBe(''); // else the next commit deletes what is missing
  expect(readdirSync(`${path}-2`)).toContain('work.html');
});

test('the folder beside a project is as closed as that, and no work of a project around it', async () => {
  const { parent, root, git } = testRepository();
  const inner = join(root, 'lib');
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', testRepository().root, 'lib');
  git('commit', '-qm', 'Add a submodule');
  chmodSync(inner, 0o700);
  await new WorktreeService(inner).create('mission/a');
  expect(statSync(`${inner}-worktrees`).mode & 0o777).toBe(0o700);
  expect(git('status', '--porcelain')).toBe('');

  chmodSync(root, 0o750);
  mkdirSync(join(parent, 'shop-worktrees'), { mode: 0o755 });
  await new WorktreeService(root).create('mission/a');
  expect(statSync(join(parent, 'shop-worktrees')).mode & 0o777).toBe(0o750);

  mkdirSync(join(root, 'plans'), { mode: 0o700 }); // a project within the repository
  await new WorktreeService(join(root, 'plans')).create('mission/b');
  expect(statSync(join(parent, 'shop-worktrees')).mode & 0o777).toBe(0o700);
});

test('a mission that goes on amid a rebase is told to finish its own, and nothing about one of the user', async () => {
  const { root, git, commit } = testRepository();
  const worktrees = new WorktreeService(root);
  const { path } = await worktrees.create('mission/a');
  const stopIn = (folder: string) => {
    const rebase = ['rebase', '-q', '--force-rebase', '--exec', 'false', 'HEAD^'];
    expect(() => git('-C', folder, '-c', 'user.name=Somebody', ...rebase)).toThrow('false');
  };
  commit('code.js', 'code');
  git('-C', path, 'merge', '-q', 'main');
  commit('page.html', 'page', path);

  stopIn(path);
  expect(await worktrees.create('mission/a')).toMatchObject({ path, warning: expect.stringContaining('A rebase') });
  git('-C', path, 'rebase', '--abort');
  stopIn(root);
  expect((await worktrees.create('mission/a')).warning).toBeUndefined();
  await expect(worktrees.create('main')).rejects.toThrow('already');
});

test('each mission has a branch of its own, whatever name it wants', async () => {
  const { root, parent, git } = testRepository();
  const worktrees = new WorktreeService(root);
  const create = async (
    mission: string,
    wanted: string,
    { branch = null as string | null, taken = [] as string[] } = {},
  ) => (await worktrees.create(wanted, 'HEAD', { mission, branch, taken })).branch;
  git('branch', 'feature');
  git('branch', 'mission/old'); // made before branches had owners
  mkdirSync(join(parent, 'shop-worktrees/mission-new'), { recursive: true }); // somebody's work, for all we know

  expect(await create('a', 'mission/login')).toBe('mission/login');
  expect(await create('b', 'mission/login')).toBe('mission/login-2');
  expect(await create('c', 'mission/login')).toBe('mission/login-3');
  expect(await create('b', 'mission/login')).toBe('mission/login-2');
  expect(await create('a', 'feature')).toBe('feature');
  expect(await create('b', 'feature', { taken: ['feature'] })).toBe('feature-2');
  expect(await create('a', 'mission/old', { branch: 'mission/old', taken: ['mission/old'] })).toBe('mission/old');
  expect((await worktrees.create('mission/new')).path).toBe(join(parent, 'shop-worktrees/mission-new-2'));
});

test('a mission whose branch could not be made still needs one when another has wanted the same name', async () => {
  const { root, parent } = testRepository();
  const worktrees = new WorktreeService(root);
  writeFileSync(join(parent, 'shop-worktrees'), 'in the way');
  const create = (mission: string) => worktrees.create('mission/login', 'HEAD', { mission, branch: null, taken: [] });
  for (const mission of ['a', 'b']) await expect(create(mission)).rejects.toThrow('nothing can be written there');
  expect([await worktrees.needsBranch('a'), await worktrees.needsBranch('b')]).toEqual([true, true]);
  rmSync(join(parent, 'shop-worktrees'));
  expect([(await create('b')).branch, (await create('a')).branch]).toEqual(['mission/login-2', 'mission/login']);
});

test('what agents put into their folder for the app stays out of commits', async () => {
  const { root, git, write } = testRepository();
  write('.gitignore', 'node_modules/');
  git('add', '.');
  git('commit', '-qm', 'Ignore modules');
  write('web/node_modules/left/index.js', 'x');
  const { path } = await new WorktreeService(root).create('mission/a');
  for (const name of ['.evu/evidence/test.log', 'web/.evu/skills/review/SKILL.md']) write(name, 'ours');
  mkdirSync(join(path, 'web'));
  symlinkSync(join(root, 'web/node_modules'), join(path, 'web/node_modules'));
  expect(git('status', '--porcelain') + git('-C', path, 'status', '--porcelain')).toBe('');
});

test('a project in a subfolder of its repository is worked on there, and its worktrees lie beside the repository', async () => {
  const { parent, root, git, commit, write } = testRepository();
  commit('apps/we[b]/index.html', '1');
  const worktrees = new WorktreeService(join(root, 'apps/we[b]'));
  const merges = new MergeService(join(root, 'apps/we[b]'));
  const { path, cwd } = await worktrees.create('mission/a');
  expect(path).toBe(join(parent, 'shop-worktrees/mission-a')); // where "apps/*" does not take it for another project
  expect([cwd, await worktrees.projectFolderOf('mission/a')]).toEqual([join(path, 'apps/we[b]'), cwd]);
  expect(git('status', '--porcelain')).toBe('');
  write('apps/we[b]/.evu/memory/PROJECT.md', 'ours');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true });
});

test('a project that the repository above it ignores has no branches', async () => {
  const { root, git, write, commit } = testRepository();
  commit('.gitignore', '*\n!.gitignore');
  write('code/shop/page.html', 'page');
  const worktrees = new WorktreeService(join(root, 'code/shop'));
  expect(await worktrees.isRepo()).toBe(false);
  git('add', '-f', 'code/shop/page.html');
  expect(await worktrees.isRepo()).toBe(true);
});

test('submodules come into a worktree, and follow a merge to a commit that was never pushed', async () => {
  const { root, git, commit } = testRepository();
  for (const name of ['lib', 'unused']) {
    git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', testRepository().root, name);
  }
  git('commit', '-qm', 'Add libraries');
  git('submodule', 'deinit', '-q', 'unused');
  const worktrees = new WorktreeService(root);
  const merges = new MergeService(root);
  const { path } = await worktrees.create('mission/a');
  const { path: other } = await worktrees.create('mission/b');
  expect(['lib', 'unused'].map((name) => existsSync(join(path, name, 'README.md')))).toEqual([true, false]);

  for (const folder of [path, other]) {
    git('-C', join(folder, 'lib'), 'config', 'user.name', 'Dev');
    git('-C', join(folder, 'lib'), 'config', 'user.email', 'dev@example.com');
  }
  commit('new.txt', 'new', join(path, 'lib'));
  git('-C', path, 'commit', '-qam', 'Move the library');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true, message: 'mission/a → main' });
  expect(existsSync(join(root, 'lib/new.txt'))).toBe(true);
  expect(git('status', '--porcelain')).toBe('');

  git('-C', path, '-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', testRepository().root, 'added');
  const author = ['-c', 'user.name=Dev', '-c', 'user.email=dev@example.com'];
  git('-C', join(path, 'added'), ...author, 'commit', '-qm', 'Never pushed', '--allow-empty');
  git('-C', path, 'commit', '-qam', 'Add a library');
  expect(await merges.merge('mission/a')).toMatchObject({ ok: true, message: 'mission/a → main' });
  expect(git('-C', join(root, 'added'), 'log', '-1', '--format=%s')).toBe('Never pushed\n');
  expect(existsSync(join(root, 'unused/README.md'))).toBe(false);

  // Git's own advice is to add the submodule as it is, without what the first mission has done there.
  commit('other.txt', 'other', join(other, 'lib'));
  git('-C', other, 'commit', '-qam', 'Move the library');
  const refusal = await merges.merge('mission/b');
  expect(refusal).toMatchObject({
    ok: false,
    message: expect.stringMatching(/drops the work of one side.*rev-parse main:/),
  });
});

test.each(['false', 'true'])(
  'submodules follow a merge into another branch, with submodule.recurse=%s',
  async (recurse) => {
    const { root, git } = testRepository();
    git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', testRepository().root, 'lib');
    git('commit', '-qm', 'Add a library');
    git('branch', 'release');
    const author = ['-c', 'user.name=Dev', '-c', 'user.email=dev@example.com'];
    const moveLibrary = (folder: string, message: string) => {
      git('-C', join(folder, 'lib'), ...author, 'commit', '-qm', message, '--allow-empty');
      git('-C', folder, 'commit', '-qam', 'Move the library');
    };
    moveLibrary(root, 'Newer');
    git('checkout', '-q', '--recurse-submodules', 'release');
    git('config', 'submodule.recurse', recurse); // git then moves them too when it switches branches
    const { path } = await new WorktreeService(root).create('mission/a', 'main');
    moveLibrary(path, 'Newest');
    expect(await new MergeService(root).merge('mission/a', 'main')).toMatchObject({ message: 'mission/a → main' });
    expect(git('-C', join(root, 'lib'), 'log', '-1', '--format=%s') + git('status', '--porcelain')).toBe('Newest\n');
  },
);

test.each(['untracked', 'ignored'])('%s files in a submodule keep no merge back, and stay', async (kind) => {
  const { root, git, commit, write } = testRepository();
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', testRepository().root, 'lib');
  git('commit', '-qm', 'Add a library');
  git('branch', 'release');
  git('-C', 'lib', 'config', 'user.name', 'Dev');
  git('-C', 'lib', 'config', 'user.email', 'dev@example.com');
  commit('built.js', 'the project has one by now', join(root, 'lib'));
  git('commit', '-qam', 'Move the library');
  git('checkout', '-q', '--recurse-submodules', 'release');
  git('config', 'submodule.recurse', 'true'); // git itself would replace the file
  write('lib/built.js', "the user's");
  if (kind === 'ignored') write('.git/modules/lib/info/exclude', 'built.js');

  const { path } = await new WorktreeService(root).create('mission/a', 'main');
  commit('page.html', 'page', path);
  writeFileSync(join(path, 'lib/new.js'), "the executor's");
  const { ok, message } = await new MergeService(root).merge('mission/a', 'main');
  expect([ok, existsSync(join(root, 'page.html'))]).toEqual([true, true]);
  expect(message).toMatch(/would be overwritten by checkout:\s+built\.js.*untracked files in the submodules lib\./s);
  expect(readFileSync(join(root, 'lib/built.js'), 'utf8')).toBe("the user's");
});

test("a merge deletes no file of the user's with a submodule, and what it leaves of one blocks no later merge", async () => {
  const { root, git, commit, write } = testRepository();
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', testRepository().root, 'lib');
  git('commit', '-qm', 'Add a library');
  write('lib/notes.txt', "the user's");
  const { path } = await new WorktreeService(root).create('mission/a');
  git('-C', path, 'rm', '-qf', 'lib');
  commit('lib', 'It has moved.', path);
  const merge = () => new MergeService(root).merge('mission/a');
  expect(await merge()).toMatchObject({ ok: false, message: expect.stringContaining('would replace those: lib.') });
  git('-C', path, 'rm', '-q', 'lib');
  git('-C', path, 'commit', '-qm', 'Leave no file there');
  expect(await merge()).toMatchObject({ ok: true });
  expect(readFileSync(join(root, 'lib/notes.txt'), 'utf8')).toBe("the user's");
  commit('page.html', 'page', path);
  expect(await merge()).toMatchObject({ ok: true });
});

test('a merge leaves a submodule where the user keeps it', async () => {
  const { root, git, commit } = testRepository();
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', '-q', testRepository().root, 'lib');
  git('commit', '-qm', 'Add a library');
  git('config', 'submodule.lib.ignore', 'all'); // it follows a branch of its own
  const { path } = await new WorktreeService(root).create('mission/a');
  const inLib = (folder: string, ...args: string[]) => git('-C', join(folder, 'lib'), ...args);
  for (const folder of [root, path]) {
    inLib(folder, 'config', 'user.name', 'Dev');
    inLib(folder, 'config', 'user.email', 'dev@example.com');
  }
  inLib(root, 'commit', '-qm', 'Mine', '--allow-empty');
  const merge = () => new MergeService(root).merge('mission/a');
  const checkedOut = () => inLib(root, 'log', '-1', '--format=%s');

  commit('page.html', 'page', path);
  expect(await merge()).toMatchObject({ ok: true, message: 'mission/a → main' });
  expect(checkedOut()).toBe('Mine\n');

  commit('new.txt', 'new', join(path, 'lib'));
  git('-C', path, 'add', '--force', 'lib');
  git('-C', path, 'commit', '-qm', 'Move the library');
  expect(await merge()).toMatchObject({ ok: true, message: expect.stringMatching(/other commits.*: lib\b/) });
  expect(checkedOut()).toBe('Mine\n');

  // They may want the mission's commit when its folder, the only other place that has it, is long gone.
  const moved = inLib(path, 'rev-parse', 'HEAD').trim();
  git('worktree', 'remove', '-f', '-f', path);
  inLib(root, 'gc', '-q', '--prune=now');
  expect(inLib(root, 'show', `${moved}:new.txt`)).toBe('new');
});

test('a folder without a repository', async () => {
  const { parent } = testRepository();
  const worktrees = new WorktreeService(parent);
  expect(await worktrees.isRepo()).toBe(false);
  expect(await worktrees.list()).toEqual([]);
  expect(await worktrees.defaultBranch()).toBe('main');
});
