import { execFileSync } from 'node:child_process';
import { chmodSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { basename } from 'node:path';
import { expect, test, vi } from 'vitest';
import { UsersCheckout } from '../../project/merge/usersCheckout.ts';
import { testRepository } from '../../project/testRepository.ts';
import { aMission, aWorkspace, testTools } from '../kit/testing.ts';
import { gitTools } from './git.ts';
import { projectMemoryTools, sharedMemoryTools } from './memory.ts';
import { paneCreateTool } from './paneCreate.ts';

test("a mission's branch is made, looked at and merged", async () => {
  const { root, parent, git, commit, write } = testRepository();
  const missions = [aMission()];
  const { call, pushed } = testTools(gitTools, { workspaces: [aWorkspace({ path: root })], missions });
  const folder = join(parent, 'shop-worktrees', 'mission-page');
  const worktree = await call('git_worktree_create', { branch: 'mission/page' });
  expect(worktree).toEqual({ ok: true, branch: 'mission/page', path: folder, head: expect.any(String) });
  expect(missions[0]!.worktree).toBe('mission/page');
  expect(await call('git_worktree_create', { branch: 'mission/page' })).toEqual(worktree);

  write('../shop-worktrees/mission-page/page.html', 'Hello');
  expect((await call('git_status', { cwd: folder }))['status']).toContain('page.html');
  expect(await call('git_status', { cwd: `${folder}-gone` })).toMatchObject({
    code: 'GIT_ERROR',
    message: expect.stringContaining(`${folder}-gone`),
  });
  const merge = () => call('git_merge', { from: 'mission/page' });
  expect(await merge()).toMatchObject({ code: 'MERGE_CONFLICT', message: expect.stringContaining(folder) });
  commit('page.html', 'Hello', folder);
  commit('página.html', 'Olá', folder);
  expect((await call('git_diff', { ref: 'HEAD...mission/page' }))['diff']).toMatch(/page\.html.*página\.html/s);
  expect(await merge()).toEqual({ ok: true, message: 'mission/page → main', into: 'main' });
  expect(pushed('user:notify')).toEqual([]);
  git('checkout', '-qb', 'idea');
  expect(await call('git_merge', { from: 'mission/page', into: 'main' })).toMatchObject({ ok: true });
  expect(pushed('user:notify')).toMatchObject([{ message: expect.stringMatching(/"main".*"idea"/) }]);
  expect(await call('git_diff', { ref: '-x' })).toMatchObject({ ok: true, diff: expect.stringMatching(/^failed to/) });
  expect(await call('git_worktree_create', { branch: '--force' })).toMatchObject({ code: 'WORKTREE_FAILED' });
});

test('the user hears that another branch is checked out, also where the merge for it has failed', async () => {
  const { root, git, commit, write } = testRepository();
  const { call, pushed } = testTools(gitTools, { workspaces: [aWorkspace({ path: root })], missions: [aMission()] });
  commit('notes.txt', 'main');
  const { path } = await call('git_worktree_create', { branch: 'mission/page' });
  commit('page.html', 'Hello', path);
  git('checkout', '-qb', 'idea');
  commit('notes.txt', 'idea');
  write('.git/hooks/pre-merge-commit', '#!/bin/sh\necho checked >> notes.txt\nexit 1\n');
  chmodSync(join(root, '.git/hooks/pre-merge-commit'), 0o755);
  const refusal = { ok: false, message: expect.stringContaining('The user had "idea" checked out, and has not now') };
  expect(await call('git_merge', { from: 'mission/page', into: 'main' })).toMatchObject(refusal);
  expect(git('branch', '--show-current')).toBe('main\n');
  expect(pushed('user:notify')).toMatchObject([{ message: expect.stringMatching(/"main".*"idea"/) }]);
});

test("a mission gets no other mission's work, neither to go on with nor to merge", async () => {
  const { root, commit, git } = testRepository();
  const missions = [aMission(), aMission({ id: 'm2' })];
  const { call } = testTools(gitTools, { workspaces: [aWorkspace({ path: root })], missions });
  const of = (missionId: string) => (name: string, args: object) => call(name, args, { missionId });
  const first = await of('m1')('git_worktree_create', { branch: 'mission/page' });
  commit('page.html', 'half done', first['path']);
  expect(await of('m2')('git_worktree_create', { branch: 'mission/page' })).toMatchObject({
    branch: 'mission/page-2',
    warning: expect.stringContaining('This one got "mission/page-2"'),
  });
  expect(missions.map(({ worktree }) => worktree)).toEqual(['mission/page', 'mission/page-2']);
  const refusal = { ok: false, message: expect.stringContaining('Yours is "mission/page-2"') };
  const checkedOut = `worktrees/${basename(first['path'])}/HEAD`;
  git('remote', 'add', 'team/fork', root);
  const pushed = ['origin/mission/page', 'team/fork/mission/page'];
  for (const name of pushed) git('update-ref', `refs/remotes/${name}`, 'mission/page');
  const names = ['mission/page', 'heads/mission/page', 'refs/heads/mission/page', 'mission/page^!', checkedOut];
  for (const from of [...names, ...pushed]) {
    expect(await of('m2')('git_merge', { from })).toMatchObject(refusal);
  }
  for (const from of [first['head'], 'mission/page^0', 'main..mission/page']) {
    expect(await of('m2')('git_merge', { from })).toMatchObject({ message: `There is no branch "${from}".` });
  }
  execFileSync('git', ['commit', '--amend', '-qm', 'Amended'], { cwd: first['path'] });
  expect(await of('m2')('git_merge', { from: 'origin/mission/page' })).toMatchObject(refusal);
  const somebodys = git('commit-tree', '-m', 'Another page', '-p', 'main', 'main^{tree}').trim();
  git('update-ref', 'refs/remotes/fork/mission/page', somebodys);
  expect(await of('m2')('git_merge', { from: 'fork/mission/page' })).toMatchObject({ ok: true });
  expect(await of('m2')('git_worktree_create', { branch: 'refs/heads/mission/page' })).toMatchObject({
    branch: 'mission/page-2',
  });
  expect(await of('m1')('git_merge', { from: 'mission/page' })).toMatchObject({ ok: true });

  git('branch', 'feature'); // the user's, on which a mission works for them
  await of('m1')('git_worktree_create', { branch: 'feature' });
  expect(await of('m2')('git_merge', { from: 'feature' })).toMatchObject(refusal);
  expect(await of('m1')('git_merge', { from: 'feature' })).toMatchObject({ ok: true });
});

test('without a branch, no pane opens among the unfinished files of the user', async () => {
  const { root, parent } = testRepository();
  const fields = { workspaces: [aWorkspace({ path: root })], missions: [aMission()] };
  const { call } = testTools((kit) => [...gitTools(kit), paneCreateTool(kit)], fields);
  const create = () => call('git_worktree_create', { branch: 'mission/page' });
  const openPane = (cwd?: string) => call('pane_create', { adapter: 'shell', cwd });
  expect(await openPane()).toMatchObject({ ok: true, cwd: root }); // the maestro sees no need for one

  writeFileSync(join(parent, 'shop-worktrees'), ''); // stands for a folder that can't be written to
  const refusal = { code: 'WORKTREE_FAILED', message: expect.stringMatching(/shop-worktrees.*nothing can be written/) };
  expect(await create()).toMatchObject(refusal);
  expect(await openPane()).toMatchObject({ code: 'NO_BRANCH' });
  expect(await openPane(root)).toMatchObject({ ok: true }); // the user allows it

  rmSync(join(parent, 'shop-worktrees'));
  vi.stubEnv('GIT_TEST_ASSUME_DIFFERENT_OWNER', '1');
  expect(await create()).toMatchObject({ code: 'WORKTREE_FAILED', message: expect.stringContaining('safe.directory') });
  expect(await openPane()).toMatchObject({ code: 'NO_BRANCH' });
  vi.unstubAllEnvs();
  const { path } = await create();
  expect(await openPane()).toMatchObject({ ok: true, cwd: path });
  rmSync(path, { recursive: true });
  expect(await openPane()).toMatchObject({
    code: 'NO_BRANCH',
    message: expect.stringContaining('makes the folder anew'),
  });
  await create();
  expect(await openPane()).toMatchObject({ ok: true, cwd: path });
});

test('no pane opens there either when the repository itself takes no note of the mission', async () => {
  const { root, write } = testRepository();
  const fields = { workspaces: [aWorkspace({ path: root })], missions: [aMission()] };
  const { call } = testTools((kit) => [...gitTools(kit), paneCreateTool(kit)], fields);
  write('.git/config.lock', ''); // left by a git that was killed
  expect(await call('git_worktree_create', { branch: 'mission/page' })).toMatchObject({ code: 'WORKTREE_FAILED' });
  expect(await call('pane_create', { adapter: 'shell' })).toMatchObject({ code: 'NO_BRANCH' });
});

test.each(['lackOfNewBranch', 'indexFile'] as const)(
  'a branch that was made counts, though git failed right after it: %s',
  async (failing) => {
    const { root, write } = testRepository();
    const missions = [aMission()];
    const { call } = testTools(gitTools, { workspaces: [aWorkspace({ path: root })], missions });
    write('draft.txt', 'mine');
    vi.spyOn(UsersCheckout.prototype, failing).mockRejectedValue(new Error('git was killed'));
    expect(await call('git_worktree_create', { branch: 'mission/page' })).toMatchObject({ ok: true });
    expect(missions[0]!.worktree).toBe('mission/page');
  },
);

test('without git the maestro is told how to work', async () => {
  const { parent } = testRepository();
  const missions = [aMission()];
  const { call } = testTools(gitTools, { workspaces: [aWorkspace({ path: parent })], missions });
  const refusal = { code: 'NOT_A_REPO', message: expect.stringContaining(`${parent} is not a git repository.`) };
  expect(await call('git_worktree_create', { branch: 'x' })).toMatchObject(refusal);
  expect(missions[0]!.worktree).toBeNull();
  expect(await call('git_status')).toMatchObject({ code: 'GIT_ERROR' });

  execFileSync('git', ['init', '-q', parent]);
  writeFileSync(join(parent, '.gitignore'), '*\n!*.html\n'); // names what is to be committed
  const unborn = { code: 'NOT_A_REPO', message: expect.stringMatching(/without a commit.*Work DIRECTLY/) };
  expect(await call('git_worktree_create', { branch: 'x' })).toMatchObject(unborn);
  rmSync(parent, { recursive: true });
  const gone = { ok: false, message: expect.stringContaining(`${parent} does not exist`) };
  expect(await call('git_worktree_create', { branch: 'x' })).toMatchObject(gone);
});

test('notes are found by a part of their text, or by the context engine', async () => {
  const fields = { workspaces: [aWorkspace()], missions: [aMission()] };
  const { call } = testTools(sharedMemoryTools, fields);
  await call('memory_set', { key: 'Port', value: '3000' });
  await call('memory_set', { key: 'Port', value: '4000', scope: 'mission' });
  expect(await call('memory_get', { key: 'Port' })).toEqual({ ok: true, value: '4000' });
  expect(await call('memory_get', { key: 'port' })).toMatchObject({ code: 'NOT_FOUND' });
  const entry = { key: 'Port', value: '4000', scope: 'mission', missionId: 'm1' };
  expect(await call('memory_search', { query: 'pOR' })).toMatchObject({ entries: [entry] });
  expect(await call('memory_search', { query: '5' })).toEqual({ ok: true, entries: [] });

  const projects = { workspaces: [aWorkspace(), aWorkspace({ id: 'w2' })] };
  const two = testTools(sharedMemoryTools, {
    ...projects,
    missions: [aMission(), aMission({ id: 'm2', workspaceId: 'w2' })],
  });
  const of = (missionId: string) => (name: string, input: object) => two.call(name, input, { missionId });
  await of('m1')('memory_set', { key: 'Port', value: '3000' });
  await of('m2')('memory_set', { key: 'Port', value: '80' });
  expect(await of('m1')('memory_get', { key: 'Port' })).toMatchObject({ value: '3000' });
  expect(await of('m1')('memory_search', { query: 'port' })).toMatchObject({ entries: [{ value: '3000' }] });

  const facts: Record<string, object> = {
    a: { kind: 'note', subject: 'Host', statement: 'localhost', missionId: null, updatedAt: 7 },
    b: { kind: 'decision' },
  };
  let degraded = false;
  const contextEngine = {
    enabled: true,
    status: () => ({ degraded }),
    search: async ({ workspaceId, text }: { workspaceId: string; text: string }) => ({
      hits: workspaceId === 'w1' && text === ' host' ? [{ id: 'a' }, { id: 'b' }, { id: 'gone' }] : [],
    }),
    store: { getFact: (id: string) => facts[id] ?? null },
  };
  const searching = testTools(sharedMemoryTools, fields, { contextEngine: contextEngine as never });
  expect(await searching.call('memory_search', { query: ' host' })).toEqual({
    ok: true,
    entries: [{ key: 'Host', value: 'localhost', scope: 'workspace', missionId: null, updatedAt: 7 }],
  });
  const whole = 'localhost, but never for the payments'; // of which the engine has only the beginning
  await searching.call('memory_set', { key: 'Host', value: whole });
  expect(await searching.call('memory_search', { query: ' host' })).toMatchObject({ entries: [{ value: whole }] });
  degraded = true;
  searching.state.memory.setMemory('Port', '4000', 'mission', 'm1');
  expect(await searching.call('memory_search', { query: 'pOR' })).toMatchObject({ entries: [entry] });
});

test('the project remembers what agents record', async () => {
  const { root } = testRepository();
  const fields = { workspaces: [aWorkspace({ path: root })], missions: [aMission()] };
  const fact = { section: 'Conventions', content: 'Pages live in the root.' };
  const struckOut = (_id: string, text: string) => (text.includes(fact.content) ? [fact] : []);
  const contextEngine = { struckOut } as never;
  const { call } = testTools(projectMemoryTools, fields, { contextEngine });
  expect(await call('project_memory_read')).toEqual({ ok: true, content: '', empty: true });
  expect(await call('project_memory_note', fact)).toEqual({ ok: true });
  expect(await call('project_memory_archive', fact)).toEqual({ ok: true });
  expect(await call('project_memory_read')).toMatchObject({
    content: expect.stringContaining(fact.content),
    markedAsWrong: [fact],
  });
  expect(await call('project_memory_forget', fact)).toEqual({ ok: true, removed: 1 });
  expect(await call('project_memory_forget', fact)).toMatchObject({
    removed: 0,
    note: 'no matching archived line found',
  });
  const tooMuch = { section: 'Stack', content: `${'a'.repeat(15_000)}\n${'b'.repeat(15_000)}` };
  expect(await call('project_memory_note', tooMuch)).toMatchObject({ note: expect.stringMatching(/^section reached/) });
});

test('a section written anew keeps what its author had not read, and brings back nothing that was removed since', async () => {
  const { root } = testRepository();
  const file = join(root, '.evu/memory/PROJECT.md');
  const missions = [aMission(), aMission({ id: 'm2' })];
  const { call, state } = testTools(projectMemoryTools, { workspaces: [aWorkspace({ path: root })], missions });
  const section = 'Conventions';
  const edit = (change: (text: string) => string) => writeFileSync(file, change(readFileSync(file, 'utf8')));
  const replace = (content: string, missionId = 'm1') =>
    call('project_memory_note', { section, content, replace: true }, { missionId });
  const items = async () => (await state.memory.projectMemory('w1')!.readTree()).sections[0]?.items;

  for (const { id } of missions) state.memory.beginsWith(id, '');
  await call('project_memory_note', { section, content: 'Use npm\nPrices in cents' });
  edit((text) => `${text.replace('npm', 'pnpm')}- Prices come from Marta\n`);
  expect(await replace('Use npm\nAll prices are in cents')).toEqual({
    ok: true,
    kept: ['- Use pnpm', '- Prices come from Marta'],
    leftOut: ['- Use npm'],
    hint: expect.stringMatching(/^kept lists .* leftOut lists /),
  });
  expect(await items()).toEqual(['Use pnpm', 'Prices come from Marta', 'All prices are in cents']);

  // Each of these knows what it replaces.
  expect(await replace('Use pnpm\nPrices: cents, from Marta')).toEqual({ ok: true });
  expect(await replace('Mine', 'm2')).toMatchObject({ kept: ['- Use pnpm', '- Prices: cents, from Marta'] });
  expect(await replace('All', 'm2')).toEqual({ ok: true });
  state.memory.beginsWith('m1', await state.memory.projectMemory('w1')!.summary()); // after a restart
  expect(await replace('One')).toEqual({ ok: true });
  expect(await replace('Two')).toEqual({ ok: true });
  expect(await replace('One')).toEqual({ ok: true });
  edit((text) => `${text}- By hand\n`);
  await call('project_memory_read');
  expect(await replace('Three')).toEqual({ ok: true });
  expect(await items()).toEqual(['Three']);

  // What it has taken out itself, or has lost to the limit, it may write again.
  await call('project_memory_archive', { section, content: 'Four' });
  await call('project_memory_forget', { section, content: 'Four' });
  expect(await replace('Four')).toEqual({ ok: true });
  const tooMuch = ['Five', 'a'.repeat(15_000), 'b'.repeat(15_000)].join('\n');
  await call('project_memory_note', { section, content: tooMuch });
  expect(await replace('Five')).toEqual({ ok: true });
  edit((text) => text.replace('- Five', '* Five'));
  for (const content of ['Five', 'Six']) expect(await replace(content)).toEqual({ ok: true });
});
