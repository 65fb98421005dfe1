import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { DatabaseSync } from 'node:sqlite';
import { expect, test } from 'vitest';
import { aFact, aFile, anEpisode, scratchFile, testStore } from '../testing.ts';
import { CONTEXT_MIGRATIONS } from './schema.ts';

const DAY = 86_400_000;
const ids = (rows: { id: string }[]) => rows.map(({ id }) => id);
const onFile = (path: string, sql: string) => {
  using db = new DatabaseSync(path);
  db.exec(sql);
};
const event = { at: 1, kind: 'search' as const, workspaceId: 'w', missionId: 'm', detail: '', hits: 0 };

test('a file of version 1 gets the later tables and keeps its rows; only its owner can read it', () => {
  const path = scratchFile();
  onFile(path, `${CONTEXT_MIGRATIONS[0]}; PRAGMA user_version = 1; INSERT INTO ctx_pilot_budget VALUES ('p', 7, 1)`);
  const store = testStore(path);
  store.recordVectorCounter('vector.queries', 2);
  expect(store.vectorStats()).toMatchObject([{ value: 2 }]);
  expect(store.addPilotChars('p', 3)).toBe(10);
  for (const file of [path, `${path}-wal`, `${path}-shm`]) expect(statSync(file).mode & 0o777).toBe(0o600);
});

test.each([
  ['newer', (path: string) => onFile(path, 'PRAGMA user_version = 4'), 'user_version 4 is newer than this build (3)'],
  ['damaged', (path: string) => writeFileSync(path, 'no database '.repeat(100)), 'file is not a database'],
])('a %s file is left alone: reads give nothing, writes fail, logs are silent', (_name, make, reason) => {
  const path = scratchFile();
  make(path);
  const before = readFileSync(path);
  const store = testStore(path);
  expect(store.status()).toMatchObject({ degraded: true, error: expect.stringContaining(reason) });
  expect(store.listFacts({ workspaceId: 'w', limit: 1 })).toEqual({ facts: [], total: 0 });
  expect(() => store.insertFact(aFact())).toThrow(/^CONTEXT_DEGRADED: /);
  store.logEvent(event);
  expect(readFileSync(path)).toEqual(before);
});

test('facts are narrowed and ordered', () => {
  const store = testStore();
  store.insertFact(aFact({ id: 'pinned', pinned: true, files: [{ path: 'a.ts', blobHash: null }] }));
  store.insertFact(aFact({ id: 'mine', missionId: 'm', kind: 'note' }));
  store.insertFact(aFact({ id: 'struckOut', kind: 'memory_item', invalidAt: 1 }));
  store.insertFact(aFact({ id: 'theirs', missionId: 'other', kind: 'note' }));
  store.insertFact(aFact({ id: 'elsewhere', workspaceId: 'x', files: [{ path: 'a.ts', blobHash: null }] }));
  store.insertFact(aFact({ id: 'old' }));
  store.supersedeFact('old', 'pinned', 5000);
  const found = (filter: object) => ids(store.findFacts({ workspaceId: 'w', limit: 9, ...filter }));
  expect(found({})).toEqual(['theirs', 'mine', 'pinned']);
  expect(found({ missionId: 'm', pinnedFirst: true })).toEqual(['pinned', 'mine']);
  expect(found({ kind: 'pitfall', includeInvalid: true })).toEqual(['old', 'pinned']);
  expect(found({ paths: ['a.ts'] })).toEqual(['pinned']);
  expect(store.listFacts({ workspaceId: 'w', limit: 1, offset: 1 })).toMatchObject({
    facts: [{ id: 'mine' }],
    total: 3,
  });
  expect([undefined, 'm', null].map((mission) => store.findActiveFact('w', 'note', 'topic', mission)?.id)).toEqual([
    'theirs',
    'mine',
    undefined,
  ]);
  expect(store.updateFact('old', { invalidAt: null })).toMatchObject({ invalidAt: null, supersededBy: 'pinned' });
});

test('a new graph replaces the old one, and a fact is stale when both hashes are known and differ', async () => {
  const store = testStore();
  const files = ['changed', 'same', 'gone'].map((path) => ({ path, blobHash: 'v1' }));
  const { id } = store.insertFact(aFact({ files: [...files, { path: 'unknown', blobHash: null }] }));
  const edge = (src: string, dst: string, weight = 1) => ({ src, dst, kind: 'import' as const, weight });
  await store.replaceFileGraph('x', 'x1', [aFile('same', 'v9')], [edge('same', 'theirs')]);
  await store.replaceFileGraph('w', 'h1', [aFile('gone', 'v2')], [edge('same', 'gone'), edge('same', 'b')]);
  await store.replaceFileGraph(
    'w',
    'h2',
    [aFile('changed', 'v2'), aFile('same'), aFile('unknown')],
    [edge('same', 'b', 2), edge('b', 'same', 3), edge('a', 'same'), edge('same', 'changed')],
  );
  expect(store.getFact(id)!.files.filter(({ stale }) => stale)).toMatchObject([{ path: 'changed' }]);
  store.insertFact(aFact({ files: [{ path: 'same', blobHash: 'v1' }] }));
  expect(store.listFacts({ workspaceId: 'w', staleOnly: true, limit: 9 })).toMatchObject({ facts: [{ id }], total: 1 });
  expect(store.neighbours('w', ['same', 'changed'], 9)).toEqual([
    { path: 'b', kind: 'import', weight: 3 },
    { path: 'a', kind: 'import', weight: 1 },
  ]);
  expect(store.neighbours('x', ['same'], 9)).toHaveLength(1);

  const abort = new AbortController();
  const cutOff = store.replaceFileGraph('w', 'h3', [aFile('same')], [], abort.signal);
  abort.abort();
  await expect(cutOff).rejects.toThrow('aborted');
  expect([store.graphHead('w'), store.graphHead('x')]).toEqual([null, 'x1']);
});

test('the index follows changes, and the limit counts only rows of the workspace', () => {
  const store = testStore();
  for (const id of 'abcdefghi') store.insertFact(aFact({ id, workspaceId: 'x', subject: 'cart' }));
  store.insertFact(aFact({ id: 'weak', statement: 'about the cart and much else' }));
  store.insertFact(aFact({ id: 'strong', subject: 'cart' }));
  expect(ids(store.ftsQuery('facts', '"cart"', 'w', 2))).toEqual(['strong', 'weak']);
  expect(ids(store.ftsQuery('facts', '"cart"', 'w', 9))).toEqual(['strong', 'weak']);
  expect(store.ftsQuery('facts', '" OR NEAR(', 'w', 2)).toEqual([]);

  const { id } = store.upsertEpisode(anEpisode({ title: 'before' }));
  store.addEpisodeFiles(id, [{ path: 'src/CartView.ts', mode: 'write' }]);
  store.addEpisodeFiles(id, [{ path: 'src/CartView.ts', mode: 'read' }]);
  expect(store.upsertEpisode(anEpisode({ title: 'after' }))).toMatchObject({ id, filesTouched: [{ mode: 'write' }] });
  expect(['before', 'after', 'view'].map((word) => store.ftsQuery('episodes', word, 'w', 9).length)).toEqual([0, 1, 1]);
});

test('a card that read a file and wrote it under its new name has still written it once both are known as one', () => {
  const store = testStore();
  const { id } = store.upsertEpisode(anEpisode());
  const [read, written] = [{ path: 'a.ts', mode: 'read' } as const, { path: 'b.ts', mode: 'write' } as const];
  store.addEpisodeFiles(id, [read, written]);
  store.renameEpisodeFiles('w', new Map([['a.ts', 'b.ts']]));
  expect(store.getEpisode(id)!.filesTouched).toEqual([written]);
});

test('statistics count cards, searches and missions', () => {
  const store = testStore();
  const outcomes = ['done', 'done', 'done', 'failed', 'open', 'open'] as const;
  outcomes.forEach((outcome, n) =>
    store.upsertEpisode(
      anEpisode({ cardId: `c${n}`, outcome, costUsd: n, qaRoundTrips: n ? 0 : 2, contextPeak: n * 2 }),
    ),
  );
  store.upsertEpisode(anEpisode({ cardId: null, title: 'Shop', costUsd: 9 }));
  for (const hits of [0, 3, 1, null]) store.logEvent({ ...event, hits });
  expect(store.stats({ workspaceId: 'w' })).toMatchObject({
    episodes: { count: 6, doneRate: 0.75, reworkRate: 1 / 3, medianUsd: 1.5 },
    search: { count: 4, hitRate: 0.5, misses: 2 },
  });
  expect(store.compare({ limit: 5 })).toMatchObject([{ name: 'Shop', usd: 9, avgContext: 6, reworkRate: 1 / 3 }]);

  const call = { source: 'search', empty: false, underfilled: true, staleDropped: 2, workspaceId: 'w' } as const;
  store.recordRetrieval({ ...call, corpusBucket: 'warm', missionId: 'm', scores: [0, 0.95] });
  store.recordRetrieval({ ...call, corpusBucket: 'warm', missionId: null, scores: [1, 1.7] });
  store.recordRetrieval({ ...call, corpusBucket: 'cold', missionId: 'n', scores: [] });
  expect(store.retrievalQuality()[1]).toMatchObject({
    total: 2,
    underfilled: 2,
    staleDropped: 4,
    scoreHistogram: [1, 0, 0, 0, 0, 0, 0, 0, 0, 3],
  });
  expect(store.retrievalMissionCount()).toBe(1);
});

test('rows of others in the log are read only by their own lists, and one that was cut is passed over', () => {
  const store = testStore();
  const outcome = { recordedAt: 1, workspaceId: 'w', missionId: null };
  store.recordDecisionOutcome(outcome);
  store.recordDecisionOutcome({ ...outcome, missionId: 'x'.repeat(2000) });
  store.logAutomateStep({ at: 2 });
  expect(store.listDecisionOutcomes('w')).toEqual([outcome]);
  expect(store.listAutomateSteps(9)).toEqual([{ at: 2 }]);
  expect(store.listEvents({ limit: 9 })).toEqual([]);
});

test('compacting removes what is old, and searches still find the right rows; so after a reset', () => {
  const store = testStore(scratchFile());
  const now = 400 * DAY;
  for (const id of ['old1', 'old2']) store.insertFact(aFact({ id, statement: 'apple', invalidAt: 1 }));
  store.insertFact(aFact({ id: 'pinned', invalidAt: 1, pinned: true }));
  store.insertFact(aFact({ id: 'theirs', workspaceId: 'x', invalidAt: 1 }));
  store.insertFact(aFact({ id: 'kept', statement: 'pear' }));
  for (const [missionId, age] of Object.entries({ young: 180, aged: 181 })) {
    store.upsertEpisode(anEpisode({ missionId, cardId: null, finishedAt: now - age * DAY }));
    const place = { id: missionId, workspaceId: 'w', missionId, cardId: null, path: null, mimeType: null };
    store.insertArtifact({ ...place, kind: 'report', title: '', body: 'plum', truncated: false, source: 'report' });
  }
  for (let n = 0; n < 5003; n++) store.logEvent(event);

  expect(store.prune({ workspaceId: 'w', compact: true, now })).toMatchObject({
    events: 3,
    artifactBodies: 1,
    facts: 2,
  });
  expect(ids(store.ftsQuery('facts', 'pear OR apple', 'w', 9))).toEqual(['kept']);
  expect(ids(store.ftsQuery('artifacts', 'plum', 'w', 9))).toEqual(['young']);

  store.reset();
  expect(Object.values(store.status().counts)).toEqual([0, 0, 0, 0, 0, 0]);
  store.insertFact(aFact({ id: 'new', statement: 'fig' }));
  expect(ids(store.ftsQuery('facts', 'fig OR pear OR apple', 'w', 9))).toEqual(['new']);
});
