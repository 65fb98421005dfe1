import { expect, test, vi } from 'vitest';
import { aFact, aFile, anEpisode, testStore } from '../testing.ts';
import { toMatchExpression } from './match.ts';
import { type ContextVectorRuntime, search } from './search.ts';

const searching = () => {
  vi.spyOn(performance, 'now').mockReturnValue(0); // a busy machine does not run out the budget
  const store = testStore();
  const find = (text: string, more: object = {}, vector?: ContextVectorRuntime) =>
    search(store, { workspaceId: 'w', text, ...more }, 1000, vector);
  return { store, find, ids: (...query: Parameters<typeof find>) => find(...query).hits.map(({ id }) => id) };
};

test('a text becomes quoted terms, and no more than 64', () => {
  expect(toMatchExpression('parseXMLFile failed')).toBe('"parse" OR "xml" OR "file" OR "failed" OR "parsexmlfile"');
  expect(toMatchExpression(Array.from({ length: 3000 }, (_, n) => `word${n}`).join(' ')).split(' OR ')).toHaveLength(
    64,
  );
});

test.each([
  ['max_retry_count', ['retry', 'max']],
  ['ação', ['action']],
  ['açã', ['action']],
  ['wareh', ['max']],
  ['" OR NEAR(', []],
  ['warehouse\0"', ['max']],
  ['x', []],
])('%j finds %j', (text, found) => {
  const { store, ids } = searching();
  store.insertFact(aFact({ id: 'retry', subject: 'max_retry_count' }));
  store.insertFact(aFact({ id: 'max', statement: 'the max of a warehouse' }));
  store.insertFact(aFact({ id: 'action', statement: 'Cada ação conta' }));
  expect(ids(text)).toEqual(found);
});

test('text, files, age and source make the score; each hit tells why', async () => {
  const { store, find } = searching();
  await store.replaceFileGraph('w', 'h', [], [{ src: 'cart.ts', dst: 'tax.ts', kind: 'import', weight: 1 }]);
  const on = (path: string) => ({ source: 'user' as const, files: [{ path, blobHash: null }] });
  store.insertFact(aFact({ ...on('cart.ts'), subject: 'Rounding', statement: 'x'.repeat(200), pinned: true }));
  store.insertFact(aFact({ ...on('tax.ts'), confidence: 0.5 }));
  store.upsertEpisode(anEpisode({ qaRoundTrips: 2, filesTouched: [{ path: 'cart.ts', mode: 'write' }] }));
  expect(find('rounding', { filePaths: ['cart.ts'], maxCharsPerHit: 80 }).hits).toMatchObject([
    {
      score: 1,
      text: `${'x'.repeat(79)}…`,
      why: ['bm25 match: rounding', 'touches cart.ts', 'pitfall from user, pinned'],
    },
    { score: 0.505, sourceRef: 'card:c', why: ['touches cart.ts', 'from card c (open, failed QA ×2)'] },
    { score: 0.2125, why: ['near tax.ts (file graph)', 'pitfall from user'] },
  ]);
});

test('what is invalid, of another mission or stale is left out', async () => {
  const { store, find, ids } = searching();
  await store.replaceFileGraph('w', 'h', [aFile('a.ts', 'v2')], []);
  store.insertFact(aFact({ id: 'invalid', invalidAt: 5 }));
  store.insertFact(aFact({ id: 'theirs', missionId: 'other' }));
  store.insertFact(aFact({ id: 'stale', files: [{ path: 'a.ts', blobHash: 'v1' }] }));
  expect(find('topic', { missionId: 'm' })).toMatchObject({ hits: [], quality: { empty: true, staleDropped: 1 } });
  expect(find('topic', { missionId: 'm', includeStale: true }).hits).toMatchObject([
    { id: 'stale', stale: true, why: expect.arrayContaining(['stale: a.ts changed since']) },
  ]);
  expect(ids('topic')).toEqual(['theirs']);
});

test('the words of a question that stand in many texts do not outdo those that matter', () => {
  const { store, find } = searching();
  const notes = [
    'The invoice rounds each discount to whole cents.',
    'Coupons expire at midnight, server time.',
    'Desconto e frete somam-se antes do imposto.',
    'The build does not work when there are blanks in the path.',
    'What to do when it does not start: look at what is in the log, and why.',
    'Quando não há rede, o teste não funciona, e isso é o que se espera.',
  ];
  for (const statement of notes) store.insertFact(aFact({ subject: 'Note', statement }));
  const first = (question: string) => notes.indexOf(find(question).hits[0]!.text);
  expect(first('why does the invoice not work when there is a discount on it')).toBe(0);
  expect(first('what do we do with the coupons that are used after midnight')).toBe(1);
  expect(first('por que o desconto não funciona quando não há frete nele')).toBe(2);
});

test('the exact word stands above its parts', () => {
  const { store, ids } = searching();
  store.insertFact(aFact({ id: 'parts', subject: 'parse', statement: 'Parse the XML of a file, file by file' }));
  store.insertFact(aFact({ id: 'exact', statement: 'Before a long text is read, call parseXMLFile once' }));
  expect(ids('parseXMLFile')).toEqual(['exact', 'parts']);
});

test('a mission finds the cards of others that have ended, each once, and nothing else of theirs', () => {
  const { store, find } = searching();
  const card = (missionId: string, cardId: string, outcome: 'open' | 'done', body = 'Built') => {
    const about = { workspaceId: 'w', missionId, cardId };
    store.upsertEpisode(anEpisode({ ...about, title: `Cart ${cardId}`, outcome, summary: 'Built' }));
    const text = { kind: 'report', title: 'Report: cart', body, truncated: false, source: 'report' } as const;
    store.insertArtifact({ ...about, ...text, path: null, mimeType: null });
    store.insertFact(aFact({ missionId, kind: 'outcome', subject: cardId, source: 'report', statement: 'cart' }));
  };
  card('old', 'ended', 'done');
  card('other', 'running', 'open');
  card('m', 'mine', 'open');
  store.insertFact(aFact({ missionId: 'old', statement: 'cart' }));
  const found = find('cart', { missionId: 'm' }).hits.map(({ kind, title }) => `${kind} ${title}`);
  expect(found.sort()).toEqual(['artifact Report: cart', 'episode Cart ended']);
});

test('too few hits are filled up by their tags', () => {
  const { store, find, ids } = searching();
  store.insertFact(aFact({ id: 'asked', subject: 'cart', tags: ['checkoutFlow'] }));
  store.insertFact(aFact({ id: 'related', subject: 'checkout flow' }));
  expect(ids('cart', { limit: 1 })).toEqual(['asked']);
  expect(find('cart').hits[1]).toMatchObject({
    id: 'related',
    why: expect.arrayContaining(['query expansion: checkout, flow']),
  });
});

test('vectors raise scores when on, and are only measured in the shadow', () => {
  const { store, find, ids } = searching();
  for (const id of ['near', 'newer']) store.insertFact(aFact({ id }));
  store.insertFact(aFact({ id: 'alike', subject: 'other' }));
  const query = () => ['near', 'alike'].map((id) => ({ kind: 'fact' as const, id, similarity: 0.5 }));
  expect(find('topic', {}, { mode: 'shadow', query })).toMatchObject({
    hits: find('topic').hits,
    quality: { vector: { shadowReordered: true, shadowNewCandidates: 1, blended: false } },
  });
  expect(ids('topic', {}, { mode: 'on', query })).toEqual(['near', 'newer', 'alike']);
});

test('out of time, it gives what the index has found so far', () => {
  const { store, find } = searching();
  store.insertFact(aFact());
  store.upsertEpisode(anEpisode({ title: 'topic' }));
  vi.spyOn(performance, 'now').mockReturnValue(300).mockReturnValueOnce(0).mockReturnValueOnce(0);
  expect(find('topic')).toMatchObject({ partial: true, hits: [{ kind: 'fact' }] });
});
