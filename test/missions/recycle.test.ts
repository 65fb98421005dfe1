import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import type { Step } from '../peers/fakeCli/scenario.ts';
import { isRunning } from '../support/isRunning.ts';
import { prepareShop, startServices } from '../support/services.ts';

const wait = (result: object): Step => ({ mcp: 'pane_wait_any', args: { timeoutMs: 1, settleMs: 0 }, expect: result });

/** A maestro with a developer, and more context than its limit allows. */
const overItsLimit: Step[] = [
  { mcp: 'mission_plan_set', args: { missionId: '$mission', tasks: [{ title: 'Build the page' }] } },
  { mcp: 'pane_create', args: { agentId: 'pilot' }, save: { P: 'paneId' } },
  { usage: [170_000, 100] },
  { say: 'That was long.' },
];
const until = (result: object): Step => ({ ...wait(result), within: 20_000 }) as Step;

test('a maestro with a full context is warned, refused, and replaced by one that knows its notes', async () => {
  const app = await startServices(prepareShop());
  const { id } = await app.createMission({
    maestro: [
      [
        ...overItsLimit,
        until({ recycle: { rotationsLeft: 2 } }),
        wait({ recycle: { rotationsLeft: 1 } }),
        wait({ recycle: { rotationsLeft: 0 } }),
        wait({ ok: false, code: 'MAESTRO_CONTEXT_RECYCLE' }),
        { mcp: 'context_block_append', args: { label: 'mission:notes', text: 'The header stays blue.' } },
        { mcp: 'maestro_yield' },
        { hang: true },
      ],
      [
        wait({ recycle: null }),
        { mcp: 'maestro_yield', expect: { ok: false, code: 'RATE_LIMITED' } },
        { say: 'I go on.' },
      ],
    ],
  });
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.screen(id).includes('I go on.'));

  const starts = (flag: string) => app.entries().filter(({ event, args }) => event === 'start' && args!.includes(flag));
  await expect
    .poll(() => [...starts('-p'), ...starts('fable')].map(({ pid }) => isRunning(pid!)))
    .toEqual([false, true, true]);
  const developer = app.state.get().panes.find(({ engine }) => engine !== 'maestro')!;
  expect(app.entries().findLast(({ event }) => event === 'prompt')!.text).toMatch(
    new RegExp(`MAESTRO CONTEXT RECYCLE.*- The header stays blue\\..*do NOT recreate them\\n  - ${developer.id}`, 's'),
  );
  expect(await app.ask('contextEngine:recycles', {})).toMatchObject([{ outcome: 'refused' }, { outcome: 'restarted' }]);
});

test('with a damaged memory file the mission goes on, also over the limit, and the file is left alone', async () => {
  const shop = prepareShop();
  const file = `${shop.root}/data/context.db`;
  mkdirSync(`${shop.root}/data`);
  writeFileSync(file, 'no database '.repeat(100));
  const app = await startServices(shop);
  const { id } = await app.createMission({
    maestro: [
      [
        ...overItsLimit,
        until({ context: { maestro: { recycleRecommended: true } } }),
        ...[1, 2, 3].map(() => wait({ recycle: null })),
        { mcp: 'context_search', args: { query: 'page' }, expect: { ok: false, code: 'CONTEXT_DEGRADED' } },
        { say: 'I go on.' },
      ],
    ],
  });
  await app.ask('mission:start', { missionId: id });
  await app.until(() => app.screen(id).includes('I go on.'));
  expect(await app.ask('contextEngine:status')).toMatchObject({ degraded: true, error: 'file is not a database' });
  await app.stopClean();
  expect(readFileSync(file, 'utf8')).toBe('no database '.repeat(100));
});
