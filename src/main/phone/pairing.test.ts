import { randomBytes, randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmdirSync } from 'node:fs';
import { expect, test, vi } from 'vitest';
import type { Phone } from '../../../test/peers/phone/phone.ts';
import { turnsEnded } from '../common/inTurn.ts';
import { aMission } from '../state/testing.ts';
import { sanitizeDeviceName } from './deviceName.ts';
import { RemoteLinkService } from './link.ts';
import { testLink, until, jumpingClock } from './testing.ts';

test("a phone pairs by the relay's clock, and is trusted only once it has shown the nonce", async () => {
  const desktop = await testLink();
  const { link, relay, notices, changes } = desktop;
  relay.clockAheadMs = 600_000;
  const { view, phone } = await desktop.scan();
  expect(phone.fingerprint).toBe(view.fingerprint);
  expect(view.pairingExpiresAt - Date.now()).toBeLessThanOrEqual(300_001);
  expect(relay.requests.filter((route) => route.endsWith('register'))).toHaveLength(1);

  await phone.claim(view.code);
  await expect(phone.call('snapshot')).rejects.toThrow('NOT_TRUSTED: Send hello first.');
  expect(changes.at(-1)).toMatchObject({ pairing: null, devices: [] });
  expect(await phone.hello('\u202eAna\n')).toMatchObject({ appVersion: '1.2.3' });
  expect(changes.at(-1)).toMatchObject({
    devices: [{ online: true }],
    lastEvent: { type: 'paired', deviceName: 'Ana' },
  });
  expect(notices).toEqual(['Phone Ana paired', expect.stringContaining('New device paired: Ana\n')]);

  await expect(phone.call('hello', { qn: 'A'.repeat(22), deviceName: 'X', appVersion: '1' })).rejects.toThrow('proof');
  await phone.hello('Bia');
  expect(link.listDevices()).toMatchObject([{ deviceName: 'Bia' }]);
  expect(relay.seen.join()).not.toContain(phone.qr.qn);
});

test('a phone that was removed stays so, although the disk was full', async () => {
  const desktop = await testLink();
  const phone = await desktop.pair();
  const { vaultFile } = desktop.options;
  await turnsEnded(); // the phone is in the file
  renameSync(vaultFile, `${vaultFile}.old`);
  mkdirSync(vaultFile); // nothing can take its place
  await desktop.relay.kill(); // else it would not list the phone any more
  await desktop.link.revokeDevice(phone.id);
  expect(desktop.notices.at(-1)).toContain('could not be saved');
  rmdirSync(vaultFile);
  renameSync(`${vaultFile}.old`, vaultFile);
  await desktop.link.stop();
  const restarted = await RemoteLinkService.open(desktop.options);
  expect(restarted.listDevices()).toEqual([]);
  await restarted.stop();
});

test('a revoked phone is told, and with the last one the socket goes', async () => {
  const { link, relay, pair } = await testLink();
  const phone = await pair();
  await link.revokeDevice(phone.id);
  await until(() => phone.heard('remote.revoked').length === 1 && !relay.hasDesktop);
  expect([relay.phones.size, link.listDevices(), link.status().connection]).toEqual([0, [], 'offline']);
  await expect(link.revokeDevice(phone.id)).rejects.toThrow('Device not found.');
});

test('a phone that is removed while the relay is away is gone at once; the relay hears of it when it is back', async () => {
  jumpingClock();
  const desktop = await testLink();
  const old = await desktop.pair();
  await desktop.relay.kill();
  await desktop.link.revokeDevice(old.id);
  expect(desktop.link.listDevices()).toEqual([]);
  await desktop.restart();
  await desktop.relay.start();
  const phone = await desktop.pair();
  expect(desktop.relay.phones.has(old.id)).toBe(true);
  expect(desktop.link.listDevices()).toMatchObject([{ mobileDeviceId: phone.id }]);
  expect(desktop.changes.filter(({ lastEvent }) => lastEvent?.type === 'error')).toEqual([]);
  expect(desktop.notices.join()).not.toContain('Security warning');
  await desktop.link.revokeDevice(phone.id);
  vi.advanceTimersByTime(300_000);
  await until(() => desktop.relay.phones.size === 0);
});

test.each([
  ['another relay', []],
  ['no relay', []],
  ['no access key', ['DELETE']], // with a token that has expired
])('a phone was removed before there was %s: the relay is asked for %j, and that is all', async (now, requests) => {
  jumpingClock();
  const desktop = await testLink();
  const { relay, link, options, log } = desktop;
  const phone = await desktop.pair();
  await relay.kill();
  await link.revokeDevice(phone.id);
  await desktop.restart(async () => {
    await relay.start();
    relay.requests.length = log.length = 0;
    relay.expireToken();
    if (now === 'no access key') desktop.repo.serviceCredentials.key = '';
    else options.baseUrl = () => (now === 'no relay' ? null : `${relay.url}/another`);
  });
  for (let minutes = 0; minutes < 12; minutes++) {
    await vi.advanceTimersByTimeAsync(60_000);
    await fetch(relay.url, { method: 'HEAD' }); // whatever was sent has arrived
  }
  const asked = relay.requests.map((route) => route.split(' ')[0]).filter((method) => method !== 'HEAD');
  expect([asked, log]).toEqual([requests, []]);
});

test('a phone with another nonce, and one that never says hello, are revoked with a warning', async () => {
  jumpingClock();
  const { link, relay, scan, notices } = await testLink();
  const { view, phone } = await scan();
  phone.qr.qn = randomBytes(16).toString('base64url');
  await expect((await phone.claim(view.code)).hello()).rejects.toThrow('NOT_TRUSTED');
  await until(() => relay.phones.size === 0);

  const silent = await scan();
  await expect((await silent.phone.claim(silent.view.code)).call('snapshot')).rejects.toThrow('hello first');
  await link.cancelPairing();
  vi.advanceTimersByTime(900_000);
  await until(() => relay.phones.size === 0);
  expect(notices).toEqual(Array(2).fill(expect.stringContaining('Security warning: phone "As the relay calls it"')));
  expect(link.listDevices()).toEqual([]);
});

const claimOf = (phone: Phone, fields: object) => ({
  t: 'paired',
  mobileDeviceId: randomUUID(),
  deviceName: 'Stranger',
  platform: 'ios',
  phonePublicKey: phone.publicKey,
  pairingId: phone.qr.pid,
  ...fields,
});
const withTopBit = (key: string) => {
  const bytes = Buffer.from(key, 'base64url');
  bytes[31]! |= 0x80;
  return bytes.toString('base64url');
};

test('whatever the relay says, no stranger is listed, nothing runs twice, and the true phone works', async () => {
  const desktop = await testLink({ missions: [aMission()] });
  const { relay, state, maestro, notices, log } = desktop;
  await state.missions.startMission('m1');
  const { view, phone } = await desktop.scan();
  const twin = claimOf(phone, { phonePublicKey: withTopBit(phone.publicKey) });
  const strangers = [
    twin,
    claimOf(phone, { phonePublicKey: Buffer.alloc(32).toString('base64url') }),
    claimOf(phone, { phonePublicKey: phone.qr.dpk }),
    claimOf(phone, { phonePublicKey: randomBytes(32).toString('base64url'), pairingId: randomUUID() }),
  ];
  let paired = {};
  relay.tamper = (frame) => {
    if (frame.t === 'paired') return [(paired = frame), ...strangers];
    if (frame.t === 'relay') return [frame, { ...frame, from: twin.mobileDeviceId }, frame];
    if (frame.t !== 'ready') return [frame];
    return [{ ...frame, peers: [{ ...frame.peers[0], phonePublicKey: strangers[3]!.phonePublicKey }] }];
  };
  await (await phone.claim(view.code)).hello();
  await phone.call('mission.send', { missionId: 'm1', text: 'Once' });
  expect(notices.filter((notice) => notice.startsWith('Security warning'))).toHaveLength(strangers.length);

  for (const frame of [paired, { ...relay.boxes.at(-1), from: phone.id }, 'nonsense', { t: 'ready' }])
    relay.forge(frame);
  await expect.poll(() => log.join('\n')).toContain('rejected: direction');
  for (const [at, frame] of [Buffer.from('{}'), `"${'x'.repeat(2 ** 20)}"`, 'x'.repeat(5e6)].entries()) {
    relay.forge(frame);
    await until(() => relay.closes.length > at && desktop.link.status().connection !== 'online');
    await desktop.online();
  }
  expect(relay.closes).toEqual([4000, 4000, 1009]);

  await phone.call('snapshot');
  expect(maestro.runs[0]!.received.filter((text) => text.includes('Once'))).toHaveLength(1);
  expect(desktop.link.listDevices()).toMatchObject([{ mobileDeviceId: phone.id }]);
  expect(log.join()).toContain('different key for trusted phone');
});

test('the key of a revoked phone does not come back under another id', async () => {
  const { link, relay, pair, scan, notices } = await testLink();
  const old = await pair();
  await link.revokeDevice(old.id);
  const { phone } = await scan();
  relay.forge(claimOf(phone, { phonePublicKey: withTopBit(old.publicKey) }));
  await expect.poll(() => notices.at(-1)).toContain('Security warning: phone "Stranger"');
});

test('a pairing is shown again while it lasts, rotates its code, ends, and is made three times in ten minutes', async () => {
  jumpingClock();
  const { link, relay, changes, online } = await testLink();
  const [first, same] = await Promise.all([link.startPairing(), link.startPairing()]);
  expect([same.qrSvg, (await link.startPairing()).qrSvg]).toEqual([first.qrSvg, first.qrSvg]);
  await online();
  vi.advanceTimersByTime(300_000);
  expect(new Set(changes.flatMap(({ pairing }) => pairing?.code ?? [])).size).toBeGreaterThanOrEqual(5);
  expect(changes.at(-1)).toMatchObject({ pairing: null, lastEvent: { type: 'expired' } });

  for (const _ of [2, 3]) {
    await link.startPairing();
    await link.cancelPairing();
  }
  expect(relay.pairings.size).toBe(1); // the expired one, of which the relay is not told
  await expect(link.startPairing()).rejects.toThrow(/^Too many pairing sessions: try again in (300|2\d\d) s\.$/);
});

test('a pairing that is cancelled while the relay is slow is deleted, and spoils no later one', async () => {
  const { link, relay } = await testLink();
  const slow = Promise.withResolvers<void>();
  relay.holds['/v1/remote/pairings'] = slow.promise;
  const cancelled = link.startPairing().catch((error: Error) => error.message);
  await link.cancelPairing();
  const next = link.startPairing();
  slow.resolve();
  expect(await cancelled).toBe('Pairing was cancelled.');
  await next;
  expect(relay.pairings.size).toBe(1);
  await link.cancelPairing();
  await until(() => !relay.hasDesktop);
  expect([relay.pairings.size, link.status().connection]).toEqual([0, 'offline']);
});

test.each([
  ['\t\u202e\u0085', 'Unknown device'],
  [' Ana’s \n phone ', 'Ana’s phone'],
  ['x'.repeat(41), `${'x'.repeat(39)}…`],
])('a phone that calls itself %j is shown as %j', (raw, shown) => expect(sanitizeDeviceName(raw)).toBe(shown));
