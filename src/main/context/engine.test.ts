import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BriefingRequest, PlanCheckTask } from '@halvek/shared/domain/contextEngine/briefing';
import { ContextQuery } from '@halvek/shared/domain/contextEngine/search';
import { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import { describe, expect, onTestFinished, test, vi } from 'vitest';
import { testRepository } from '../project/testRepository.ts';
import { aMission, aPane } from '../state/testing.ts';
import type { ContextEngine, FactAssertion } from './contract.ts';
import { type ContextEngineOptions, createContextEngine } from './engine.ts';
import { contextHandlers } from './handlers.ts';
import { stalePaths } from './search/subjects.ts';
import { FakeContextEngine } from './standby/engine.ts';
import { aFact, aFile, aLive, aLivePane, anEpisode, scratchFile } from './testing.ts';

const testEngine = (options: Partial<ContextEngineOptions> = {}, parts = {}) => {
  const settings = ContextEngineSettings.parse({});
  let time = 1000;
  const usual = { dbPath: ':memory:', settings: () => settings, enabledAtBoot: true, now: () => time++ };
  const engine = createContextEngine({ ...usual, ...options }, parts);
  onTestFinished(() => engine.close());
  return engine;
};
const assert = (engine: ContextEngine, fact: Partial<FactAssertion> = {}) => {
  const { workspaceId, missionId, kind, subject, statement, tags, confidence, source, sourceRef, paneId } = aFact();
  return engine.assertFact({
    workspaceId,
    missionId,
    kind,
    subject,
    statement,
    tags,
    confidence,
    source,
    sourceRef,
    paneId,
    files: [],
    ...fact,
  });
};
const find = async (engine: ContextEngine, text = 'topic') =>
  (await engine.search(ContextQuery.parse({ workspaceId: 'w', text }))).hits;
const notes = { workspaceId: 'w', missionId: 'm', label: 'mission:notes', source: 'maestro' } as const;

describe.each([
  ['the engine', (): ContextEngine => testEngine()],
  ['the stand-by', (): ContextEngine => new FakeContextEngine()],
])('%s', (_name, create) => {
  test('edits the blocks of a mission, and refuses without a change', () => {
    const engine = create();
    const replace = (oldText: string, newText = '') => engine.replaceBlock({ ...notes, oldText, newText });
    engine.appendBlock({ ...notes, text: 'a\n\n  b ' });
    expect(replace('b', '$&')).toMatchObject({ block: { value: '\n- a\n- $&' } });
    expect([
      replace('- '),
      replace(''),
      replace('a', 'x'.repeat(6000)),
      engine.appendBlock({ ...notes, label: 'project:stack', text: 'x' }),
    ]).toEqual(['AMBIGUOUS', 'NO_MATCH', 'BLOCK_FULL', 'READ_ONLY'].map((error) => ({ error })));
    expect(engine.store.getBlocks('w', 'm')).toMatchObject([{ value: '\n- a\n- $&' }]);
  });

  test('finds only the newer fact of a subject, and what a report has left', async () => {
    const engine = create();
    const first = await assert(engine);
    const second = await assert(engine);
    expect(second.superseded).toBe(first.fact.id);
    expect(await find(engine)).toMatchObject([{ id: second.fact.id }]);
    const report = {
      workspaceId: 'w',
      missionId: 'm',
      paneId: 'p',
      worksIn: null,
      cardId: 'c',
      summary: 'Built',
      needsDecision: null,
      at: 5,
    };
    for (const status of ['blocked', 'done']) engine.hooks.onReport({ ...report, status });
    await engine.hooks.flush();
    expect(await find(engine, 'built')).toContainEqual(
      expect.objectContaining({ kind: 'episode', sourceRef: 'card:c' }),
    );
    expect(engine.store.getEpisodeByCard('m', 'c')).toMatchObject({ outcome: 'done', blockedCount: 1, finishedAt: 5 });
  });

  test("answers the screen's corrections; a reset waits for the end of the missions", async () => {
    const engine = create();
    const mission = aMission({ status: 'merging' });
    const ask = contextHandlers(() => engine, {
      get: () => ({ missions: [mission], activeWorkspaceId: 'w' }) as never,
    });
    const { id: factId } = (await assert(engine)).fact;
    ask['contextEngine:factUpdate']({ factId, pinned: true, invalidate: true });
    expect(await find(engine)).toEqual([]);
    ask['contextEngine:factUpdate']({ factId, confidence: 0.2, invalidate: false });
    const page = { includeInvalid: false, staleOnly: false, limit: 9, offset: 0 };
    expect((await ask['contextEngine:facts'](page)).facts).toMatchObject([{ pinned: true, confidence: 0.2 }]);
    expect(await ask['contextEngine:facts']({ ...page, staleOnly: true })).toEqual({ facts: [], total: 0 });
    expect((await ask['contextEngine:facts']({ ...page, text: 'nowhere to be found' })).facts).toEqual([]);
    const { subject: text } = engine.store.getFact(factId)!;
    const agentsAsked = engine.store.stats({}).search.count;
    expect((await ask['contextEngine:facts']({ ...page, text })).facts).toMatchObject([{ id: factId }]);
    expect(engine.store.stats({}).search.count).toBe(agentsAsked);

    expect(ask['contextEngine:reset']).toThrow('while a mission is running');
    mission.status = 'paused';
    ask['contextEngine:reset']();
    expect(() => ask['contextEngine:factUpdate']({ factId })).toThrow(`context fact ${factId} not found`);
  });
});

test("an executor's fact stands beside the maestro's, and counts half", async () => {
  const engine = testEngine();
  const curated = await assert(engine);
  const derived = await assert(engine, { source: 'pane', confidence: 0.8, supersedes: curated.fact.id });
  expect(derived).toMatchObject({ fact: { confidence: 0.45 }, superseded: null });
  expect(await assert(engine, { confidence: 1.7 })).toMatchObject({
    fact: { confidence: 1 },
    superseded: derived.fact.id,
  });
  expect(await find(engine)).toHaveLength(2);
  await expect(assert(engine, { supersedes: 'x' })).rejects.toThrow('NOT_FOUND: supersedes fact x does not exist');
});

test('when a file changes, its notes and the memory of a new maestro say so', async () => {
  const engine = testEngine();
  await engine.store.replaceFileGraph('w', 'h1', [aFile('a.ts')], []);
  await assert(engine, { files: ['a.ts', 'new.ts'] });
  expect(await engine.bootMemory('w', '', 'Summary')).toBe('Summary');
  await engine.store.replaceFileGraph('w', 'h2', [aFile('a.ts', 'v2')], []);
  expect(await engine.bootMemory('w', '', 'Summary')).toMatch(
    /^Summary\n\n\[MEMORY NEEDS VERIFICATION\].*\n- topic: text \(changed since: a\.ts\)$/,
  );
  const live = aLive({ livePanes: [aLivePane({ filesTouched: ['a.ts'] })] });
  expect(await engine.fileNotes({ workspaceId: 'w', missionId: null, paths: ['a.ts', 'b.ts'] }, live)).toMatchObject([
    { exists: true, stale: true, facts: [{ score: 0.9 }], liveEditors: [{ paneId: 'p' }] },
    { exists: false, stale: false, facts: [], liveEditors: [] },
  ]);
});

test('a new maestro hears what the person has struck out of the memory, as long as the memory has it', async () => {
  const engine = testEngine();
  const [wrong] = ['Plain HTML', 'Tests with node:test'].map((statement) =>
    engine.store.insertFact(aFact({ kind: 'memory_item', subject: 'Stack', statement })),
  );
  const summary = '## Stack\n* Plain HTML\n- Tests with node:test';
  expect(await engine.bootMemory('w', '', summary)).toBe(summary);
  engine.store.updateFact(wrong!.id, { invalidAt: 5 });
  for (const told of [summary, '## Stack\n- Tests with node:test\n- Plain H…'])
    expect(await engine.bootMemory('w', '', told)).toMatch(/\n\n\[MARKED AS WRONG\] .*\n- Stack: Plain HTML$/);
  expect(await engine.bootMemory('w', '', '## Stack')).toBe('## Stack');
});

test('what the person has struck out of the memory is found no more, and known wherever the file is read', async () => {
  const engine = testEngine();
  const long = `Deploy by FTP${' to the old server'.repeat(50)}`;
  const sections = [
    { name: 'Stack', items: ['Deploy by hand'], archived: [] },
    { name: 'Conventions', items: ['Deploy by hand', 'Deploy on Mondays'], archived: [long] },
  ];
  const tree = { updatedAt: null, raw: '', sections };
  engine.hooks.onProjectMemoryChanged({ workspaceId: 'w', workspacePath: '/none', tree, at: 1 });
  await engine.hooks.flush();
  for (const { id, statement, subject } of engine.store.findFacts({ workspaceId: 'w', limit: 9 }))
    if (subject === 'Conventions' && !statement.endsWith('Mondays')) engine.store.updateFact(id, { invalidAt: 5 });

  const texts = (await find(engine, 'deploy')).map(({ title, text }) => `${title}: ${text}`).sort();
  expect(texts).toEqual([
    'Conventions: Deploy on Mondays',
    'Stack: Deploy by hand',
    'project:conventions: - Deploy on Mondays\n### Archived',
    'project:stack: - Deploy by hand',
  ]);
  for (const heading of ['## Conventions', '## conventions']) {
    const text = `## Stack\n- Deploy by hand\n${heading}\n- Deploy on Mondays\n- ${long}`;
    expect(engine.struckOut('w', text)).toEqual([{ section: 'Conventions', content: long.slice(0, 600) }]);
  }
});

test("a fact holds for what its author's card makes of the file, and no longer once somebody else changes it", async () => {
  const { root, parent, git, commit } = testRepository();
  for (const path of ['cart.ts', 'tax.ts', 'other.ts']) commit(path, '1');
  const engine = testEngine({ dbPath: scratchFile() });
  const here = { workspaceId: 'w', missionId: 'm', at: 1 };
  const open = async () => {
    engine.hooks.onWorkspaceOpened({ ...here, workspacePath: root });
    await engine.hooks.flush();
  };
  await open();
  const cwd = join(parent, 'tree');
  git('worktree', 'add', '-qb', 'work', cwd);
  const write = (path: string, text: string) => writeFileSync(join(cwd, path), text);
  const say = (subject: string, files: string[]) =>
    assert(engine, { subject, paneId: 'p', source: 'pane', files, place: { workspacePath: root, cwd } });
  write('cart.ts', '2');
  await say('own edit', ['cart.ts']);
  await say("another's edit", ['tax.ts']);
  await say("a colleague's edit", ['other.ts']);
  write('cart.ts', '3');
  write('tax.ts', '3');
  const tool = { ...here, tool: 'Edit', at: 1e9 };
  engine.hooks.onPaneToolUse({ ...tool, paneId: 'stranger', detail: join(cwd, 'tax.ts') });
  const report = { ...here, worksIn: cwd, cardId: 'c', status: 'progress', summary: '', needsDecision: null };
  engine.hooks.onReport({ ...report, paneId: 'p' });
  engine.hooks.onReport({ ...report, paneId: 'colleague' });
  write('other.ts', '3');
  engine.hooks.onPaneToolUse({ ...tool, paneId: 'colleague', detail: join(cwd, 'other.ts') });
  engine.hooks.onPaneClosed({ ...here, pane: aPane({ id: 'p', cwd }), cardIds: ['c'] });
  await engine.hooks.flush();
  git('-C', cwd, 'commit', '-qam', 'Work');
  git('merge', '-q', '--no-ff', '--no-edit', 'work');

  const stale = () =>
    engine.store
      .findFacts({ workspaceId: 'w', kind: 'pitfall', limit: 9 })
      .filter((fact) => stalePaths(fact).length)
      .map(({ subject }) => subject)
      .sort();
  await open();
  expect(stale()).toEqual(["another's edit"]);
  commit('cart.ts', '4');
  await open();
  expect(stale()).toEqual(["another's edit", 'own edit']);
});

test('a fact goes with its file, and is to be checked where it tells of its place, or once the file is gone', async () => {
  const { root, parent, git, write, commit } = testRepository();
  for (const path of ['cart.ts', 'tax.ts', 'run.ts', 'old.ts', 'src/vat.ts']) commit(path, `${path}\n`.repeat(9));
  const engine = testEngine({ dbPath: scratchFile() });
  const open = async () => {
    engine.hooks.onWorkspaceOpened({ workspaceId: 'w', workspacePath: root, at: 1 });
    await engine.hooks.flush();
  };
  await open();
  const cwd = join(parent, 'tree');
  git('worktree', 'add', '-qb', 'work', cwd);
  write('.git/info/exclude', 'built.js');
  write('../tree/built.js', '');
  git('-C', cwd, 'rm', '-q', 'old.ts');
  commit('new.ts', 'new', cwd);
  const say = (subject: string, file: string, fact: Partial<FactAssertion> = {}) =>
    assert(engine, { subject, files: [file], place: { workspacePath: root, cwd }, ...fact });
  await say('whole cents', 'cart.ts');
  await say('tax.ts rounds up', 'tax.ts');
  await say('tests', 'run.ts', { kind: 'command' });
  await say('not merged yet', 'new.ts');
  await say('was removed', 'old.ts');
  await say('comes and goes', 'built.js');
  const sections = [{ name: 'Conventions' as const, items: ['Only src/vat.ts knows rates'], archived: [] }];
  const tree = { updatedAt: null, raw: '', sections };
  engine.hooks.onProjectMemoryChanged({ workspaceId: 'w', workspacePath: root, tree, at: 1 });
  await engine.hooks.flush();
  engine.store.upsertEpisode(anEpisode({ filesTouched: [{ path: 'cart.ts', mode: 'write' }] }));

  const files = () =>
    Object.fromEntries(
      engine.store
        .findFacts({ workspaceId: 'w', limit: 9 })
        .map((fact) => [
          fact.subject,
          fact.files.map(({ path, stale }) => `${path}${stale ? ' (check it)' : ''}`).join(', '),
        ]),
    );
  const before = files();
  git('worktree', 'add', '-qb', 'older', join(parent, 'older'));
  git('switch', '-qc', 'moved');
  for (const path of ['cart.ts', 'tax.ts', 'run.ts']) git('mv', path, `the-${path}`);
  git('mv', 'src/vat.ts', 'src/rates.ts');
  git('rm', '-q', 'old.ts');
  git('commit', '-qm', 'Move');
  await open();
  expect(files()).toEqual({
    'whole cents': 'the-cart.ts',
    'tax.ts rounds up': 'tax.ts (check it), the-tax.ts',
    Conventions: 'src/rates.ts, src/vat.ts (check it)',
    tests: 'run.ts (check it), the-run.ts',
    'not merged yet': 'new.ts',
    'was removed': 'old.ts',
    'comes and goes': 'built.js',
  });
  const episodesOn = (path: string) => engine.store.listEpisodes({ workspaceId: 'w', paths: [path], limit: 9 });
  expect(episodesOn('the-cart.ts')).toHaveLength(1);
  git('switch', '-q', 'main');
  await open();
  expect(files()).toEqual(before);
  expect(episodesOn('cart.ts')).toHaveLength(1);
  git('switch', '-q', 'moved');
  await open();

  git('worktree', 'remove', '--force', cwd);
  git('rm', '-q', 'the-cart.ts');
  git('commit', '-qm', 'Drop');
  await engine.bootMemory('w', root, ''); // of the next mission
  await engine.hooks.flush();
  expect(files()).toMatchObject({
    'whole cents': 'the-cart.ts (check it)',
    'not merged yet': 'new.ts (check it)',
    'comes and goes': 'built.js',
  });
  expect(engine.store.filesNamed({ workspaceId: 'w', missionId: 'new' }, ['the-cart.ts', 'the-tax.ts'])).toEqual([
    'the-tax.ts',
  ]);
  const ask = { workspaceId: 'w', missionId: null, paths: ['the-cart.ts'] };
  expect(await engine.fileNotes(ask, null)).toMatchObject([{ exists: false, stale: true }]);
});

test('the graph of a project is built in a process of its own, which ends with the engine', async () => {
  const { root, commit } = testRepository();
  commit('b.ts', '');
  commit('a.ts', "import './b';");
  const engine = testEngine({ dbPath: scratchFile() });
  const open = () => engine.hooks.onWorkspaceOpened({ workspaceId: 'w', workspacePath: root, at: 0 });
  open();
  await engine.hooks.flush();
  expect(engine.store.neighbours('w', ['a.ts'], 9)).toEqual([{ path: 'b.ts', kind: 'import', weight: 1 }]);
  expect(engine.store.graphHead('w')).toMatch(/^[\da-f]{40}$/);

  commit('c.ts', '');
  open();
  await engine.close();
});

test('of changes close together the screen hears the first and the last, and none after the end', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const broadcast = vi.fn<Broadcast>();
  const engine = testEngine({ broadcast, now: Date.now });
  const change = (missionId: string) => engine.appendBlock({ ...notes, missionId, text: 'x' });
  ['first', 'second', 'third'].forEach(change);
  vi.advanceTimersByTime(500);
  change('late');
  await engine.close();
  vi.runAllTimers();
  expect(broadcast.mock.calls.map(([, notice]) => notice)).toMatchObject([
    { missionId: 'first' },
    { missionId: 'third' },
  ]);
});

test('the screen hears what has come: a briefing, or a maestro that starts afresh', () => {
  const broadcast = vi.fn<Broadcast>();
  let time = 0;
  const engine = testEngine({ broadcast, now: () => (time += 1000) });
  const task = { title: 'Build' };
  const request = { workspaceId: 'w', missionId: 'm', task, adapter: 'claude' };
  engine.store.saveBriefing(engine.compiler.compile(BriefingRequest.parse(request), aLive()));
  const recycle = { missionId: 'm', at: 1, contextTokens: 2, limit: 1, briefText: '', briefTokens: 0, reason: null };
  engine.recycle.record({ ...recycle, outcome: 'restarted' });
  expect(broadcast.mock.calls).toEqual([
    ['contextEngine:changed', { kind: 'briefing', workspaceId: 'w', missionId: 'm' }],
    ['contextEngine:changed', { kind: 'recycle', workspaceId: null, missionId: 'm' }],
  ]);
});

test('switched off, it makes no file; a part that cannot be built degrades it', () => {
  const dbPath = scratchFile();
  const off = testEngine({ dbPath, enabledAtBoot: false });
  expect(off.status()).toMatchObject({ enabled: false, degraded: false, error: null, dbPath: null });
  expect(off.retrievalQuality({}).gates.map(({ state }) => state)).toEqual(Array(5).fill('unknown'));
  expect(existsSync(dbPath)).toBe(false);

  const recycle = () => {
    throw new Error('broken');
  };
  const lame = testEngine({}, { recycle });
  expect(lame.status()).toMatchObject({ degraded: true, error: 'recycle: broken' });
  expect(lame.recycle.canRecycle('m', 0)).toMatchObject({ code: 'MISSION_PAUSED' });
});

test('calls are counted, as warm from 50 records on', async () => {
  const engine = testEngine();
  for (let n = 0; n < 49; n++) engine.store.insertFact(aFact());
  await find(engine, 'nothing');
  engine.store.insertFact(aFact());
  const tasks = [[], ['a.ts']].map((files) => PlanCheckTask.parse({ id: 't', title: 'New', files }));
  engine.decisions.planCheck({ workspaceId: 'w', missionId: 'm', tasks }, aLive());
  expect(engine.store.retrievalQuality().map(({ corpusBucket }) => corpusBucket)).toEqual(['warm', 'cold']);
  expect(engine.retrievalQuality({ workspaceId: 'w' })).toMatchObject({
    overall: { total: 3, empty: 2, missions: 1, corpusFacts: 50 },
    bySource: [{ source: 'plan_check', missRate: 0.5 }, { source: 'search' }],
  });
});

describe('vectors', () => {
  const counters = ({ store }: ReturnType<typeof testEngine>) =>
    Object.fromEntries(store.vectorStats().map(({ counter, value }) => [counter, value]));

  test('are not asked while their gate is shut, and change nothing from the shadow', async () => {
    const engine = testEngine({ dbPath: scratchFile(), now: () => 1000 });
    for (const subject of ['topic', 'other']) await assert(engine, { subject });
    const plain = await find(engine);
    engine.settings.vector = 'on';
    await find(engine);
    expect(counters(engine)).toEqual({});
    engine.settings.vector = 'shadow';
    expect(await find(engine)).toEqual(plain);
    expect(counters(engine)).toEqual({ 'vector.indexed': 2, 'vector.queries': 1, 'vector.shadowNewCandidates': 1 });
  });

  test('are made for each workspace, also for what is older than those of another', async () => {
    const engine = testEngine();
    engine.settings.vector = 'shadow';
    await assert(engine, { workspaceId: 'older' });
    await assert(engine);
    for (const workspaceId of ['w', 'older']) await engine.search(ContextQuery.parse({ workspaceId, text: 'topic' }));
    expect(counters(engine)['vector.indexed']).toBe(2);
  });

  test('that cannot be had are missed once, and search goes on', async () => {
    const engine = testEngine({ vectorIndexFactory: () => Promise.reject(new Error('no extension')) });
    engine.settings.vector = 'shadow';
    await assert(engine);
    expect([await find(engine), await find(engine)].flat()).toHaveLength(2);
    expect(counters(engine)).toEqual({ 'vector.unavailable': 1 });
  });
});
