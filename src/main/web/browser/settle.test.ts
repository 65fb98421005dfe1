import { expect, test } from 'vitest';
import type { PageSample } from '../page/contract.ts';
import { settleAndSample, stillLoads } from './settle.ts';

const limits = { probeTimeoutMs: 2000, probeSettleMs: 20, probeSettleMaxMs: 1000 };
const page = (text: string, hasControls = false): PageSample => ({
  url: 'https://a.test/',
  title: 'Orders',
  text,
  digest: text,
  isParsing: false,
  hasControls,
});

const FEED = 'A photo of the lake\n'.repeat(20);

test.each([
  ['draws itself late', [page(''), page('Loading…'), page('Desk, 120 EUR')], 'Desk, 120 EUR', false],
  [
    'has its head first',
    [page('Your account\n\nLoading…'), page('Your account\n\nBalance 12')],
    'Your account\n\nBalance 12',
    false,
  ],
  ['always has more', [page(`${FEED}Loading more…`), page('Too late')], `${FEED}Loading more…`, false],
  ['has only icons to press', [page('', true), page('Too late')], '', false],
  ['has other letters', [page('Заказов нет'), page('Too late')], 'Заказов нет', false],
  ['never shows anything', [page('')], '', true],
])('a page that %s', async (_, samples, text, isLoading) => {
  let looks = 0;
  // Each stays for twice as many looks as a page that is still gets.
  const run = async () => samples[Math.min(samples.length - 1, Math.floor(looks++ / 10))];
  const seen = await settleAndSample(run, limits, new AbortController().signal);
  expect([seen.text, stillLoads(seen)]).toEqual([text, isLoading]);
});

test('prices that tick for ever are not waited for', async () => {
  let ticks = 0;
  const run = async () => page(`Copper 101.${++ticks}`);
  await settleAndSample(run, { ...limits, probeSettleMaxMs: 60_000 }, new AbortController().signal);
  expect(ticks).toBeGreaterThan(1);
});

test('what comes below a menu is waited for, but not for ever', async () => {
  const menu = page('Orders Help\nLoading…', true);
  const some = { probeTimeoutMs: 2000, probeSettleMs: 200, probeSettleMaxMs: 60_000 };
  const look = async (samples: PageSample[]) => {
    const seen = await settleAndSample(async () => samples.shift() ?? menu, some, new AbortController().signal);
    return [seen.text, stillLoads(seen)];
  };
  const whole = page('Orders Help\nDesk, 120 EUR', true);
  expect(await look([menu, menu, menu, menu, menu, menu, ...Array(100).fill(whole)])).toEqual([whole.text, false]);
  expect(await look([])).toEqual([menu.text, true]);
});
