import { expect, test } from 'vitest';
import { RemoteReplayGuard } from './replayGuard.ts';

const NOW = 10_000_000;

test('an envelope passes once, within five minutes of our clock', () => {
  const guard = new RemoteReplayGuard(() => NOW);
  const check = (seq: number, skew = 0) => guard.check({ sid: 'a', seq, ts: NOW + skew });
  expect([check(1, 300_001), check(1, -300_001), check(1, 300_000), check(1), check(5), check(4)]).toEqual([
    'stale',
    'stale',
    'ok',
    'replay',
    'ok',
    'replay',
  ]);
});

test('no session is forgotten for a new one while its envelopes are fresh', () => {
  let now = NOW;
  const guard = new RemoteReplayGuard(() => now);
  const check = (sid: number, seq = 1) => guard.check({ sid: `${sid}`, seq, ts: now });
  for (let sid = 0; sid < 1024; sid++) check(sid);
  expect([check(1024), check(0, 2)]).toEqual(['overflow', 'ok']);
  now += 660_001;
  expect(check(1024)).toBe('ok');
});

test('what does not fit into a restored guard is refused by its time', () => {
  const sessions = Array.from({ length: 1500 }, (_, at) => ({ sid: `${at}`, lastSeq: 1, touchedAt: NOW - at }));
  const guard = RemoteReplayGuard.restore({ v: 1, tsFloor: null, sessions }, () => NOW);
  expect(guard.serialize()).toEqual({ v: 1, tsFloor: NOW - 1024 + 300_000, sessions: sessions.slice(0, 1024) });
  expect(guard.check({ sid: '1024', seq: 1, ts: NOW - 1024 + 300_000 })).toBe('stale');
});
