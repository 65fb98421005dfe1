import { expect, test, vi } from 'vitest';
import { type CompanionBridge, PluginBridgeAccess } from './bridgeAccess.ts';
import { stillClock } from './testing.ts';

const anAccess = (alreadyRuns = false) => {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const tokens = new Set<string>();
  let port = 0;
  const aBridge = (): CompanionBridge => ({
    port: ++port,
    issueToken: (key) => (tokens.add(key), key),
    revokeToken: (key) => tokens.delete(key),
  });
  let running = alreadyRuns ? aBridge() : null;
  const { after, pass } = stillClock();
  const bridges = {
    current: () => running,
    start: () => Promise.resolve().then(() => (running = aBridge())),
    stop: async () => void (running = null),
  };
  return { access: new PluginBridgeAccess(bridges, after), ...bridges, tokens, pass };
};

test('sidecars share one bridge, which ends 30 s after the last has let go', async () => {
  const { access, current, tokens, pass } = anAccess();
  const [a, b] = await Promise.all([access.acquire('a'), access.acquire('b')]);
  expect([a.url, b.url]).toEqual(['http://127.0.0.1:1', 'http://127.0.0.1:1']);
  access.release('a');
  expect([[...tokens], pass(30_000)]).toEqual([['b'], false]);
  access.release('b');
  await access.acquire('a');
  expect(pass(30_000)).toBe(false);
  access.release('a');
  pass(30_000);
  expect(current()).toBeNull();
  expect((await access.acquire('a')).url).toBe('http://127.0.0.1:2');
});

test('a bridge that was there is never stopped; one that starts at the quit is, and gives no token', async () => {
  const found = anAccess(true);
  await found.access.acquire('a');
  await found.access.dispose();
  expect([found.current()?.port, found.tokens.size]).toEqual([1, 0]);

  const { access, current, tokens } = anAccess();
  const late = access.acquire('a').catch(String);
  await Promise.resolve(); // the start has begun
  await access.dispose();
  expect(await late).toContain('released while the Bridge was starting');
  expect([current(), tokens.size]).toEqual([null, 0]);
});
