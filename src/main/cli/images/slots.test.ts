import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { Slots } from './slots.ts';

test('Grok jobs take turns, as one could take the picture of the other; other jobs go past them', async () => {
  const slots = new Slots(3, 60_000);
  const running: string[] = [];
  for (const adapter of ['grok', 'grok', 'codex'] as const) {
    void slots.acquire(adapter).then(() => running.push(adapter));
  }
  await setImmediate();
  slots.release('codex');
  await setImmediate();
  expect(running).toEqual(['grok', 'codex']);
  slots.release('grok');
  await setImmediate();
  expect(running).toEqual(['grok', 'codex', 'grok']);
});
