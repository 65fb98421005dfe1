import type { PaneEvent } from '@halvek/shared/domain/paneEvent';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { paneRecord } from '../../../../test/support/paneRecord.ts';
import { MockPaneService } from './mock.ts';
import { followLanguage } from '../../common/sentences.ts';

followLanguage(() => 'pt-BR');

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('plays the intro, then one reply for each prompt, and counts its tokens', async () => {
  const events: PaneEvent[] = [];
  const panes = new MockPaneService((event) => events.push(event));
  const pane = await panes.create(paneRecord({ adapter: 'claude', model: 'sonnet' }));
  expect(await pane.send('too early')).toBe('busy');
  await vi.runAllTimersAsync();
  expect(pane.scrollback).toContain('sonnet · effort medium');

  expect(await pane.send('greet')).toBe('taken');
  await vi.runAllTimersAsync();
  expect(events.at(-1)).toEqual({ type: 'status', paneId: 'pane', status: 'idle' });
  const metrics = events.findLast((event) => event.type === 'metrics')!.metrics;
  expect(metrics).toMatchObject({ turns: 1, requests: 2, contextTokens: 11_400 });
  expect(metrics.usd).toBeGreaterThan(0);

  await pane.send('again');
  await vi.advanceTimersByTimeAsync(300);
  expect(await pane.interrupt()).toBe(true);
  const count = events.length;
  await vi.runAllTimersAsync();
  expect(events).toHaveLength(count);
  expect(pane.scrollback).toContain('⏸ interrompido');
  expect(await pane.interrupt()).toBe(false);
});
