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
  await panes.create({}, paneRecord({ adapter: 'claude', model: 'sonnet' }));
  expect(await panes.send('pane', 'too early')).toBe('busy');
  await vi.runAllTimersAsync();
  expect(panes.scrollback('pane')).toContain('sonnet · effort medium');

  expect(await panes.send('pane', 'greet')).toBe('taken');
  await vi.runAllTimersAsync();
  expect(events.at(-1)).toEqual({ type: 'status', paneId: 'pane', status: 'idle' });
  const metrics = events.findLast((event) => event.type === 'metrics')!.metrics;
  expect(metrics).toMatchObject({ turns: 1, requests: 2, contextTokens: 11_400 });
  expect(metrics.usd).toBeGreaterThan(0);

  await panes.send('pane', 'again');
  await vi.advanceTimersByTimeAsync(300);
  expect(await panes.interrupt('pane')).toBe(true);
  const count = events.length;
  await vi.runAllTimersAsync();
  expect(events).toHaveLength(count);
  expect(panes.scrollback('pane')).toContain('⏸ interrompido');
  expect(await panes.interrupt('pane')).toBe(false);
});
