import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { testRepository } from '../../project/testRepository.ts';
import { aCard, aMission, aPane } from '../../state/testing.ts';
import { defaultGit, type Git } from '../graph/gitPaths.ts';
import { testStore } from '../testing.ts';
import { createIngestor } from './ingestor.ts';

const here = { workspaceId: 'w', missionId: 'm', at: 5 };
const report = {
  ...here,
  paneId: 'p',
  worksIn: null,
  cardId: 'c',
  status: 'done',
  summary: 'Built',
  needsDecision: null,
};

const learning = (git: Git = defaultGit, store = testStore()) => {
  const ingestor = createIngestor(store, git, Date.now, () => {});
  const { hooks } = ingestor;
  const facts = async () => {
    await hooks.flush();
    return store.findFacts({ workspaceId: 'w', limit: 99 });
  };
  return { ...ingestor, store, facts };
};

test('a card becomes an episode, with its reports, its documents and one outcome', async () => {
  const { hooks, store, facts } = learning();
  const card = aCard({ id: 'c', title: 'Cart', docs: 'How' });
  for (const columnRole of ['bug', 'bug', 'dev', 'bug'] as const)
    hooks.onCardChanged({ ...here, card, columnRole, change: 'moved' });
  for (const status of ['blocked', 'failed', 'done', 'progress'])
    hooks.onReport({ ...report, status, summary: status });
  hooks.onCardChanged({ ...here, card, columnRole: null, change: 'deleted' });
  card.title = 'Changed while it waited';
  hooks.onCardChanged({ ...here, card: aCard({ id: 'open' }), columnRole: null, change: 'deleted' });
  hooks.onMissionFinished({ ...here, mission: aMission({ id: 'm', usd: 2 }), outcome: 'done' });

  expect(await facts()).toMatchObject([{ kind: 'outcome', statement: 'Card c finished done: done', confidence: 0.7 }]);
  expect(store.listEpisodes({ workspaceId: 'w', limit: 9 })).toMatchObject([
    { kind: 'mission', outcome: 'done', costUsd: 2 },
    { cardId: 'open', outcome: 'aborted' },
    {
      title: 'Cart',
      outcome: 'done',
      qaRoundTrips: 2,
      blockedCount: 1,
      summary: 'done',
      lastReport: 'progress',
      assigneePaneId: 'p',
    },
  ]);
  expect(store.listArtifacts({ limit: 9 }).map(({ title }) => title)).toEqual([
    'Report: c (done)',
    'Report: c (failed)',
    'Cart — docs',
  ]);
});

test("files touched in a worktree are named from the workspace, and found with the pane's cost", async () => {
  const { root, parent, git, commit } = testRepository();
  commit('app/cart.ts', '1');
  const worktree = join(parent, 'tree');
  git('worktree', 'add', '-q', worktree);
  const { hooks, store } = learning();
  hooks.onWorkspaceOpened({ ...here, workspacePath: join(root, 'app') });
  hooks.onReport(report);
  const used = { Edit: `${worktree}/app/cart.ts`, Read: '/etc/hosts', Write: `${worktree}/app/cut…`, Bash: 'ls' };
  for (const [tool, detail] of Object.entries(used)) hooks.onPaneToolUse({ ...here, paneId: 'p', tool, detail });
  const pane = aPane({ id: 'p', cwd: join(worktree, 'app') });
  pane.metrics.usd = 1.5;
  hooks.onPaneClosed({ ...here, pane, cardIds: ['c', 'unknown'] });
  await hooks.flush();
  expect(store.getEpisodeByCard('m', 'c')).toMatchObject({
    costUsd: 1.5,
    filesTouched: [
      { path: '/etc/hosts', mode: 'read' },
      { path: 'cart.ts', mode: 'write' },
    ],
  });
  expect(store.ftsQuery('episodes', 'cart', 'w', 9)).toHaveLength(1);
});

test('a card gets what its pane has committed since it began, and not what others have, or what a merge or a rebase brought', async () => {
  const { root, parent, git, commit } = testRepository();
  const cwd = join(parent, 'tree');
  git('worktree', 'add', '-qb', 'work', cwd);
  const { hooks, store } = learning();
  hooks.onWorkspaceOpened({ ...here, workspacePath: root });
  const later = Date.now() + 5000;
  onTestFinished(() => void vi.unstubAllEnvs());
  commit('before.ts', '', cwd);
  for (const [paneId, cardId] of Object.entries({ p: 'c', q: 'd', r: 'e' })) {
    const card = aCard({ id: cardId, assigneePaneId: paneId });
    hooks.onCardChanged({ ...here, card, columnRole: 'dev', change: 'moved', at: later });
  }
  const says = async (paneId: string, cardId: string | null, status = 'done') => {
    hooks.onReport({ ...report, paneId, worksIn: cwd, cardId, status, at: later });
    await hooks.flush();
  };
  vi.stubEnv('GIT_COMMITTER_DATE', `@${Math.ceil(later / 1000)} +0000`);
  commit('cart.ts', '1', cwd);
  await says('p', null, 'progress');
  commit('tax.ts', '1', cwd);
  hooks.onPaneToolUse({ ...here, paneId: 'r', tool: 'Edit', detail: join(cwd, 'known.ts') });
  const patch = 'await tools.apply_patch("*** Begin Patch\\n*** Update File: patched.ts\\n@@"';
  hooks.onPaneToolUse({ ...here, paneId: 'r', tool: 'exec', detail: patch });
  for (const path of ['known.ts', 'patched.ts']) commit(path, '1', cwd);
  await says('q', 'd');
  commit('merged.ts', '');
  git('-C', cwd, 'rebase', '-q', 'main');
  commit('cart.test.ts', '1', cwd);
  commit('fetched.ts', '');
  git('-C', cwd, 'merge', '-q', '--no-edit', 'main');
  await says('p', 'c');
  commit('last.ts', '', cwd);
  hooks.onPaneClosed({ ...here, pane: aPane({ id: 'q', cwd }), cardIds: ['d'] });
  hooks.onPaneClosed({ ...here, pane: aPane({ id: 'r', cwd }), cardIds: ['e'] });
  await hooks.flush();
  const filesOf = (cardId: string) => store.getEpisodeByCard('m', cardId)!.filesTouched.map(({ path }) => path);
  expect([filesOf('c'), filesOf('d'), filesOf('e')]).toEqual([
    ['cart.test.ts', 'cart.ts'],
    ['tax.ts'],
    ['known.ts', 'last.ts', 'patched.ts'],
  ]);
});

test('a card gets what its pane commits after a restart, or when the pane closes without a report on its next card', async () => {
  vi.stubEnv('GIT_COMMITTER_DATE', '@1000000000 +0000');
  const { root, commit } = testRepository();
  vi.unstubAllEnvs();
  const { hooks: before, store } = learning();
  const moved = { ...here, card: aCard({ id: 'c', assigneePaneId: 'p' }), columnRole: 'dev', change: 'moved' } as const;
  before.onCardChanged({ ...moved, at: Date.now() });
  await before.flush();
  const { hooks } = learning(defaultGit, store);
  commit('cart.ts', '1');
  const later = Date.now() + 5000;
  hooks.onCardChanged({ ...moved, columnRole: 'done', at: later });
  hooks.onReport({ ...report, worksIn: root, at: later });
  hooks.onCardChanged({ ...moved, card: aCard({ id: 'd', assigneePaneId: 'p' }), at: later });
  await hooks.flush();
  commit('tax.ts', '1');
  hooks.onPaneClosed({ ...here, pane: aPane({ id: 'p', cwd: root }), cardIds: ['d'] });
  await hooks.flush();
  const filesOf = (cardId: string) => store.getEpisodeByCard('m', cardId)!.filesTouched.map(({ path }) => path);
  expect([filesOf('c'), filesOf('d')]).toEqual([['cart.ts'], ['tax.ts']]);
});

test('a card gets a file that its agent has changed without telling, though that of an earlier card has told of it', async () => {
  const { root, commit } = testRepository();
  const { hooks, store } = learning();
  let at = Date.now();
  const change = async (paneId: string, cardId: string, text: string) => {
    const card = aCard({ id: cardId, assigneePaneId: paneId });
    hooks.onCardChanged({ ...here, card, columnRole: 'dev', change: 'moved', at: (at += 1) });
    const edit = { tool: 'Edit', detail: join(root, 'cart.ts'), at: (at += 1) };
    if (paneId === 'claude') hooks.onPaneToolUse({ ...here, ...edit, paneId });
    commit('cart.ts', text);
    hooks.onReport({ ...report, paneId, worksIn: root, cardId, at });
    await hooks.flush();
    expect(store.getEpisodeByCard('m', cardId)!.filesTouched).toContainEqual({ path: 'cart.ts', mode: 'write' });
  };
  await change('claude', 'c', '1');
  await change('gemini', 'd', '2');
});

test('each card gets what its own agent has committed, whoever reports first, also in another folder', async () => {
  vi.stubEnv('GIT_COMMITTER_DATE', '@1000000000 +0000');
  const { root, parent, git, write } = testRepository();
  vi.unstubAllEnvs();
  const other = join(parent, 'tree');
  git('worktree', 'add', '-qb', 'work', other);
  const { hooks, store } = learning();
  const at = Date.now();
  const codex = (command: string) => JSON.stringify({ command: ['bash', '-lc', command] });
  const agents = [
    { id: 'claude', worksIn: root, file: 'a.ts', command: `git add -A && git commit -qm 'Add "a" & more'` },
    { id: 'codex', worksIn: root, file: 'b.ts', command: 'git add . && git commit -m "Add b\n\nFor the shop"' },
    { id: 'third', worksIn: other, file: 'a.ts', command: 'git add a.ts && git commit -m "Write it"' },
  ];
  for (const { id, worksIn, file, command } of agents) {
    const card = aCard({ id, assigneePaneId: id });
    hooks.onCardChanged({ ...here, card, columnRole: 'dev', change: 'moved', at });
    const detail = id === 'codex' ? codex(command) : command;
    hooks.onPaneToolUse({ ...here, paneId: id, tool: 'Bash', detail, at });
    write(worksIn === root ? file : `../tree/${file}`, id);
    execFileSync('sh', ['-c', command], { cwd: worksIn });
  }
  for (const { id, worksIn } of agents.toReversed()) {
    hooks.onReport({ ...report, paneId: id, worksIn, cardId: id, at });
  }
  await hooks.flush();
  const filesOf = ({ id }: { id: string }) => store.getEpisodeByCard('m', id)!.filesTouched.map(({ path }) => path);
  expect(agents.map(filesOf)).toEqual([['a.ts'], ['b.ts'], ['a.ts']]);
});

test('a card gets no file that an agent beside it had edited before it began, and committed after', async () => {
  const { root, commit } = testRepository();
  const { hooks, store } = learning();
  const at = Date.now();
  const [claude, gemini] = ['claude', 'gemini'].map((id) => aCard({ id, assigneePaneId: id }));
  const moved = { ...here, columnRole: 'dev', change: 'moved' } as const;
  hooks.onCardChanged({ ...moved, card: claude!, at });
  hooks.onPaneToolUse({ ...here, paneId: 'claude', tool: 'Edit', detail: join(root, 'cart.ts'), at: at + 1 });
  hooks.onCardChanged({ ...moved, card: gemini!, at: at + 2 });
  for (const path of ['cart.ts', 'tax.ts']) commit(path, '1');
  hooks.onReport({ ...report, paneId: 'gemini', worksIn: root, cardId: 'gemini', at: at + 3 });
  await hooks.flush();
  const paths = store.getEpisodeByCard('m', 'gemini')!.filesTouched.map(({ path }) => path);
  expect(paths).toContain('tax.ts');
  expect(paths).not.toContain('cart.ts');
});

test('memory items are fresh when they are new, and go when they are forgotten', async () => {
  const { root, commit } = testRepository();
  commit('src/a.ts', '1');
  const { hooks, store, facts } = learning();
  hooks.onWorkspaceOpened({ ...here, workspacePath: root });
  await hooks.flush();
  commit('src/a.ts', '2');
  const remember = (...sections: { name: string; items: string[]; archived: string[] }[]) =>
    hooks.onProjectMemoryChanged({ ...here, workspacePath: root, tree: { updatedAt: null, raw: '', sections } });
  const item = 'See https://example.com/a/b.html, ../up/c.ts and `src/a.ts`.';
  remember({ name: 'Stack', items: [item], archived: ['Old'] }, { name: 'Other', items: ['x'], archived: [] });
  const [old, fresh] = await facts();
  expect(old).toMatchObject({ subject: 'Stack', statement: 'Old' });
  expect(fresh!.files).toMatchObject([{ path: 'src/a.ts', stale: false }]);
  expect(store.getBlocks('w', null)).toMatchObject([{ value: `- ${item}\n### Archived\n- Old`, readOnly: true }]);

  remember({ name: 'Stack', items: [item], archived: [] });
  expect(await facts()).toEqual([fresh]);
  remember();
  expect(await facts()).toEqual([]);
  expect(store.getBlocks('w', null)).toMatchObject([{ value: '' }]);
});

test('the many facts of a cloned project are learned in steps, between which the app does other things', async () => {
  const { hooks, store } = learning(() => Promise.reject(new Error('no repository')));
  const items = Array.from({ length: 2000 }, (_, at) => `Fact ${at}`);
  const tree = { updatedAt: null, sections: [{ name: 'Stack', items, archived: [] }], raw: '' };
  hooks.onProjectMemoryChanged({ ...here, workspacePath: '/none', tree });
  const seen = new Set<number>();
  const timer = setInterval(() => seen.add(store.listFacts({ workspaceId: 'w', limit: 0 }).total), 1);
  await hooks.flush();
  clearInterval(timer);
  expect(store.listFacts({ workspaceId: 'w', limit: 0 }).total).toBe(2000);
  expect(seen.size).toBeGreaterThan(2);
});

test('what a person has pinned or struck out in the memory stays so, until its words change', async () => {
  const { hooks, store, facts } = learning();
  const remember = (items: string[], archived: string[] = []) => {
    const tree = { updatedAt: null, raw: '', sections: [{ name: 'Stack', items, archived }] };
    hooks.onProjectMemoryChanged({ ...here, workspacePath: '/none', tree });
  };
  const valid = async () => (await facts()).map(({ statement, pinned }) => `${statement}${pinned ? '!' : ''}`).sort();
  remember(['Node', 'Euros', 'Vite']);
  const idOf = async (wanted: string) => (await facts()).find(({ statement }) => statement === wanted)!.id;
  store.updateFact(await idOf('Euros'), { invalidAt: 6 });
  store.updateFact(await idOf('Vite'), { pinned: true, confidence: 0.2 });
  remember(['New', 'Node', 'Euros'], ['Vite']);
  expect(await valid()).toEqual(['New', 'Node', 'Vite!']);
  remember(['Euros']);
  remember(['Node', 'Cents, not euros', 'Euros', 'Vite']);
  expect(await valid()).toEqual(['Cents, not euros', 'Node', 'Vite!']);
  expect(store.getFact(await idOf('Vite'))).toMatchObject({ confidence: 0.2 });
});

test('a note replaces the one of its key and mission; nothing empty is stored', async () => {
  const { hooks, facts } = learning();
  const set = (key: string, value: string, missionId: string | null = null) =>
    hooks.onMemorySet({ ...here, missionId, key, value });
  for (const value of ['first', 'second']) set('k'.repeat(300), value);
  set('k'.repeat(300), 'of the mission', 'm');
  set('', 'no key');
  set('port', '80');
  set('port', '');
  expect((await facts()).map(({ statement }) => statement)).toEqual(['of the mission', 'second']);
});

test('the graph is built once for a commit; a stop gives it up, and writes what waits behind it', async () => {
  const { root, commit } = testRepository();
  const git = vi.fn<Git>(defaultGit);
  const ingestor = learning(git);
  const { hooks, store } = ingestor;
  const open = () => hooks.onWorkspaceOpened({ ...here, workspacePath: root });
  open();
  open();
  await hooks.flush();
  expect(git.mock.calls.filter(([[command]]) => command === 'ls-files')).toHaveLength(1);

  const head = store.graphHead('w');
  commit('a.ts', '');
  const building = Promise.withResolvers<void>();
  git.mockImplementation((args, folder, signal) => {
    if (!signal) return defaultGit(args, folder);
    building.resolve();
    return new Promise((end) => (signal.aborted ? end(null) : signal.addEventListener('abort', () => end(null))));
  });
  open();
  hooks.onReport(report);
  await building.promise;
  await ingestor.stop();
  expect(store.getEpisodeByCard('m', 'c')).toMatchObject({ outcome: 'done' });
  expect([store.graphHead('w'), store.listEvents({ limit: 9 })]).toEqual([head, []]);
});

test('a task that fails is logged, and the next one runs', async () => {
  const { hooks, store, facts } = learning();
  vi.spyOn(store, 'upsertEpisode').mockImplementationOnce(() => {
    throw new Error('disk is full');
  });
  hooks.onReport(report);
  hooks.onReport(report);
  expect(await facts()).toHaveLength(1);
  expect(store.listEvents({ limit: 9 })).toMatchObject([{ kind: 'error', detail: 'ingest: disk is full' }]);
});
