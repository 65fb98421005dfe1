import type { PushChannel } from '@halvek/shared/ipc/pushes';
import { beforeEach, expect, test, vi } from 'vitest';
import { PushQueue } from './pushQueue.ts';

const sent: [PushChannel, any][] = [];
let now = 0;
/** How long the window takes to get a push. */
let cost = () => 0;
const pushes = () =>
  new PushQueue(
    (channel, payload) => {
      sent.push([channel, structuredClone(payload)]);
      now += cost();
    },
    () => now,
  );

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['setImmediate', 'setTimeout', 'clearTimeout'] });
  sent.length = 0;
  cost = () => 0;
  return () => vi.useRealTimers();
});

test('a list that changes many times in a turn is sent once, as it is then; other pushes do not wait', () => {
  const window = pushes();
  const panes: any[] = [];
  for (let id = 0; id < 3; id++) {
    panes.push(id);
    window.push('state:patch', { panes });
  }
  window.push('window:state', { maximized: true });
  expect(sent.map(([channel]) => channel)).toEqual(['window:state']);
  vi.runOnlyPendingTimers();
  expect(sent.slice(1)).toEqual([['state:patch', { panes: [0, 1, 2] }]]);
});

test('before a reply goes what the request has changed, and no more', () => {
  const window = pushes();
  window.push('state:patch', { tasks: [] });
  const mark = window.mark();
  window.push('state:patch', { panes: [] });
  window.sendSince(mark);
  expect(sent).toEqual([['state:patch', { panes: [] }]]);
  vi.runOnlyPendingTimers();
  expect(sent.slice(1)).toEqual([['state:patch', { tasks: [] }]]);
});

test('a list that is slow to send rests, and its last state arrives all the same', () => {
  const window = pushes();
  cost = () => ('boardCards' in sent.at(-1)![1] ? 100 : 0);
  const change = (card: any) => {
    window.push('state:patch', { boardCards: [card] });
    vi.advanceTimersByTime(1);
  };
  change(1);
  change(2);
  change(3);
  expect(sent).toHaveLength(1);
  for (const last of [3, 5]) {
    now += 400;
    vi.advanceTimersByTime(400);
    expect(sent.at(-1)).toEqual(['state:patch', { boardCards: [last] }]);
    change(4);
    change(5);
  }
  expect(sent).toHaveLength(3);
});
