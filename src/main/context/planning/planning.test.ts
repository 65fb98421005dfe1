import { PlanCheckTask } from '@halvek/shared/domain/contextEngine/briefing';
import { ContextEngineSettings } from '@halvek/shared/domain/contextEngine/settings';
import { expect, test } from 'vitest';
import { search } from '../search/search.ts';
import { aLive, aLivePane, anEpisode, testStore } from '../testing.ts';
import { digest } from './digest.ts';
import { createDecisionSupport } from './planCheck.ts';
import { createRecycleSupport } from './recycle.ts';

const settings = ContextEngineSettings.parse({});
const maestroAt = (contextTokens: number) => aLive({ maestro: { paneId: null, contextTokens, outputTokens: 0 } });
const restart = { missionId: 'm', contextTokens: 1, limit: 1, briefText: '', briefTokens: 0, reason: null };

test('tasks wait for each other only for a file of both, and hear of one that lies near just them', async () => {
  const store = testStore();
  const together = (src: string, dst: string) => [
    { src, dst, kind: 'cochange' as const, weight: 9 },
    { src: dst, dst: src, kind: 'cochange' as const, weight: 9 },
  ];
  const sources = Array.from({ length: 20 }, (_, n) => `${n}.ts`);
  const edges = [
    ...sources.flatMap((path) => together(path, 'lock')),
    ...together('0.ts', 'near'),
    ...together('1.ts', 'near'),
  ];
  await store.replaceFileGraph('w', 'h', [], edges);
  const tasks = [['0.ts'], ['1.ts'], ['2.ts'], ['2.ts', '3.ts']].map((files, n) =>
    PlanCheckTask.parse({ id: `t${n}`, title: 'Task', files }),
  );
  const { conflicts, warnings } = createDecisionSupport(store).planCheck({ workspaceId: 'w', tasks }, aLive());
  expect(conflicts).toEqual([{ a: 't2', b: 't3', files: ['2.ts'], suggestion: 'serialize' }]);
  expect(warnings).toEqual([expect.stringMatching(/^Tasks t0 and t1 can run in parallel. Both may need near:/)]);
});

test('similar cards tell the cost', () => {
  const store = testStore();
  for (let n = 1; n <= 10; n++) {
    const outcome = n > 5 ? 'done' : 'failed';
    store.upsertEpisode(
      anEpisode({ cardId: `c${n}`, title: 'Fix the cart', outcome, adapter: 'codex', costUsd: n, contextPeak: n }),
    );
  }
  store.upsertEpisode(anEpisode({ title: 'Fix, but still open' }));
  const tasks = [
    { id: 'A', title: 'Fix UI' },
    { id: 'B', title: 'UI' },
    { id: 'C', title: 'Other' },
  ].map((task) => PlanCheckTask.parse(task));
  const { priors } = createDecisionSupport(store).planCheck(
    { workspaceId: 'w', tasks },
    aLive({ paneContextLimit: 8 }),
  );
  expect(priors).toMatchObject([
    {
      sampleSize: 10,
      medianUsd: 5.5,
      p90ContextPeak: 9,
      suggestion: 'split',
      byAdapter: [{ adapter: 'codex', doneRate: 0.5 }],
    },
    { sampleSize: 0, medianUsd: null, p90ContextPeak: null, suggestion: 'ok' },
    {},
  ]);
});

test('the digest names the contexts that are nearly full', () => {
  const livePanes = [74, 75].map((contextTokens) => aLivePane({ contextTokens }));
  expect(digest({ ...maestroAt(130_000), livePanes, paneContextLimit: 100 }, settings)).toMatchObject({
    panesNearLimit: [{ pct: 0.75 }],
    maestro: { recycleRecommended: true },
    recycle: null,
  });
});

test('a card that touched a thousand files fills neither the brief of a fresh maestro nor the answer of a search', () => {
  const store = testStore();
  const filesTouched = Array.from({ length: 1000 }, (_, n) => ({
    path: `shop/${1000 + n}.ts`,
    mode: 'write' as const,
  }));
  const read = Array.from({ length: 30 }, (_, n) => ({ path: `docs/${n}.md`, mode: 'read' as const }));
  store.upsertEpisode(anEpisode({ title: 'Cart', filesTouched: [...read, ...filesTouched] }));
  const { text } = createRecycleSupport(store).brief(aLive(), '');
  expect(text).toMatch(/files: shop\/1000\.ts, .*shop\/1019\.ts and 1010 more\n/);
  expect(search(store, { workspaceId: 'w', text: 'cart' }, 1000).hits[0]!.paths).toEqual(
    filesTouched.slice(0, 20).map(({ path }) => path),
  );
});

test('a maestro over its limit has three waits, and has them again under it or after a restart', () => {
  const recycle = createRecycleSupport(testStore());
  const check = (tokens: number) => {
    const answer = recycle.check(maestroAt(tokens), settings);
    return answer && ('refuse' in answer ? 'refused' : answer.rotationsLeft);
  };
  expect([170, 170, 170, 170, 170, 160, 170].map((thousands) => check(thousands * 1000))).toEqual([
    2,
    1,
    0,
    'refused',
    'refused',
    null,
    2,
  ]);
  recycle.record({ ...restart, at: 0, outcome: 'restarted' });
  expect(check(170_000)).toBe(2);
});

test('restarts are ten minutes apart, and three at most', () => {
  const recycle = createRecycleSupport(testStore());
  recycle.record({ ...restart, at: 0, outcome: 'refused' });
  expect(recycle.canRecycle('m', 1)).toEqual({ ok: true });
  for (const at of [0, 1_000_000]) recycle.record({ ...restart, at, outcome: 'restarted' });
  expect(recycle.canRecycle('m', 1_240_000)).toMatchObject({
    code: 'RATE_LIMITED',
    message: expect.stringContaining('240s ago — wait 360s'),
  });
  expect(recycle.canRecycle('m', 1_600_000)).toEqual({ ok: true });
  recycle.record({ ...restart, at: 2, outcome: 'restarted' });
  expect(recycle.canRecycle('m', 9e9)).toMatchObject({ code: 'MISSION_PAUSED' });
});
