import { randomUUID } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { testLink, until, jumpingClock } from './testing.ts';

const connected = async () => {
  jumpingClock();
  const desktop = await testLink();
  const phone = await desktop.pair();
  const status = () => desktop.link.status();
  const count = (route: string) => desktop.relay.requests.filter((one) => one.endsWith(route)).length;
  const close = async (code: number) => {
    desktop.relay.closeDesktop(code);
    await until(() => status().connection !== 'online');
  };
  /** Whether it begins to connect within that time. */
  const triesWithin = (ms: number) => {
    const tries = vi.spyOn(globalThis, 'fetch');
    vi.advanceTimersByTime(ms);
    const { length } = tries.mock.calls;
    tries.mockRestore();
    return length > 0;
  };
  return { ...desktop, phone, status, count, close, triesWithin };
};

test('a relay that is down, silent in the handshake or deaf to pings is tried again, and the phone stays', async () => {
  const { relay, phone, status, online, count, log } = await connected();
  await relay.kill();
  await until(() => status().reason === `Remote server unreachable (${relay.url}).`);
  relay.silentHandshakes = 1;
  await relay.start();
  await until(() => relay.silentHandshakes === 0);
  vi.advanceTimersByTime(15_000);
  expect(log.at(-1)).toBe('[remote] handshake timeout — reconnecting');
  await online();

  relay.answersPings = false;
  vi.advanceTimersByTime(35_000);
  expect(log.at(-1)).toBe('[remote] pong timeout — reconnecting');
  await online();
  await phone.connect();
  expect(await phone.call('snapshot')).toMatchObject({ missions: [] });
  expect(count('register')).toBe(1);
});

test('a refused token is replaced once, also by requests that run side by side', async () => {
  const { link, relay, count, close, online } = await connected();
  relay.expireToken();
  await close(1001);
  await Promise.all([link.startPairing(), online()]);
  expect(count('register')).toBe(2);
  await close(4001);
  await online();
  expect([count('register'), link.listDevices().length]).toEqual([3, 1]);
});

test('replaced by another computer, it comes back once, and after that only when the person asks', async () => {
  const { link, status, close, online, triesWithin } = await connected();
  await close(4009);
  expect(status().reason).toContain('reconnecting in 5 minutes');
  expect([triesWithin(240_000), triesWithin(60_000)]).toEqual([false, true]);
  await online();
  await close(4009);
  expect(status()).toMatchObject({ takenOver: true, reason: expect.stringContaining('Open the Sync screen') });
  expect(triesWithin(3_600_000)).toBe(false);
  await Promise.all([link.startPairing(), online()]);
});

test('revoked by the relay, it says so and tries once a minute', async () => {
  const { relay, status, online, triesWithin } = await connected();
  relay.forge({ t: 'revoked', reason: 'logged_out' });
  relay.closeDesktop(4003);
  await until(() => relay.closes.length === 1 && status().reason === 'Remote paused: logged_out');
  expect(triesWithin(30_000)).toBe(false);
  await until(() => triesWithin(30_000));
  await online();
});

test('phones that the relay has dropped are dropped here', async () => {
  const { link, relay, pair, close, notices, status, changes } = await connected();
  relay.phones.clear();
  await close(1001);
  await until(() => status().connection === 'offline');
  expect(changes.at(-1)).toMatchObject({ devices: [], lastEvent: { type: 'revoked', deviceName: 'Pixel' } });

  await pair();
  await close(4001);
  relay.desktopId = randomUUID();
  await until(() => link.listDevices().length === 0);
  expect(notices.at(-1)).toContain('remote identity changed');
});

test.each([
  [null, 'key', 'No relay is set up'],
  ['http://relay.example', 'key', 'must begin with https'],
  ['http://127.0.0.1.example', 'key', 'must begin with https'],
  ['https://relay.example', '', 'needs an access key'],
])('with the address %j and the key %j nothing is tried', async (url, key, reason) => {
  const { link, repo } = await testLink({}, { baseUrl: () => url });
  repo.serviceCredentials.key = key;
  await expect(link.startPairing()).rejects.toMatchObject({
    code: 'REMOTE_NOT_CONFIGURED',
    message: expect.stringContaining(reason),
  });
  expect(link.status()).toMatchObject({ enabled: false, connection: 'offline' });
});

test('a phone that stays away was last seen when it went', async () => {
  const { link, relay, phone, changes } = await connected();
  const lastSeen = () => link.listDevices()[0]!.lastSeenAt!;
  const came = lastSeen();
  const away = async () => {
    vi.advanceTimersByTime(1000);
    const told = changes.length;
    relay.forge({ t: 'presence', peerId: phone.id, online: false });
    await until(() => changes.length > told);
    return lastSeen();
  };
  const went = await away();
  expect(went).toBeGreaterThan(came);
  expect(await away()).toBe(went);
});
