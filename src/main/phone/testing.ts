/** The real link over a state for tests, with a relay and phones on real sockets. */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Broadcast, Pushes } from '@halvek/shared/ipc/pushes';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { onTestFinished, vi } from 'vitest';
import { ACCESS_KEY } from '../../../test/peers/accessKey.ts';
import { Phone } from '../../../test/peers/phone/phone.ts';
import { Relay } from '../../../test/peers/phone/relay.ts';
import { Secrets } from '../../runtime/secrets.ts';
import { turnsEnded } from '../common/inTurn.ts';
import { chattingState } from '../missionChat/testing.ts';
import { type LinkOptions, RemoteLinkService } from './link.ts';

export const until = <T>(look: () => T) => vi.waitUntil(look, { timeout: 15_000, interval: 10 });

export const testLink = async (fields: Partial<AppSnapshot> = {}, options: Partial<LinkOptions> = {}) => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-phone-'));
  const made = chattingState(fields, { attachments: `${folder}/attachments` });
  const { state, chat, listen } = made;
  made.repo.serviceCredentials.key = ACCESS_KEY;
  made.snapshot.settings.locale = 'en';

  const log: string[] = [];
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation((line) => log.push(line));
  const notices: string[] = [];
  const changes: Pushes['remote:changed'][] = [];
  const note: Broadcast = (channel, payload) => {
    if (channel === 'user:notify') notices.push((payload as Pushes['user:notify']).message);
    if (channel === 'remote:changed') changes.push(payload as Pushes['remote:changed']);
  };
  listen('test', note);

  const relay = await new Relay().start();
  const linkOptions: LinkOptions = {
    state,
    chat,
    listen,
    vaultFile: `${folder}/remote-link.bin`,
    secrets: new Secrets(randomBytes(32), true),
    baseUrl: () => relay.url,
    packaged: true,
    version: '1.2.3',
    e2e: true,
    nativeNotify: async (_title, body) => void notices.push(body),
    ...options,
  };
  const desktop = {
    ...made,
    link: await RemoteLinkService.open(linkOptions),
    options: linkOptions,
    relay,
    log,
    notices,
    changes,
    online: () => until(() => desktop.link.status().connection === 'online'),
    /** Up to the moment in which the phone has read the code. */
    scan: async () => {
      const view = await desktop.link.startPairing();
      await desktop.online();
      return { view, phone: new Phone(view.qrPayload!) };
    },
    pair: async () => {
      const { view, phone } = await desktop.scan();
      await (await phone.claim(view.code)).hello();
      await desktop.link.cancelPairing();
      return phone;
    },
    /** `meanwhile` runs while the app does not. */
    restart: async (meanwhile?: () => unknown) => {
      await desktop.link.stop();
      await Promise.all([turnsEnded(), until(() => !relay.hasDesktop)]);
      await meanwhile?.();
      desktop.link = await RemoteLinkService.open(linkOptions);
    },
  };
  onTestFinished(async () => {
    await desktop.link.stop();
    vi.useRealTimers();
    await relay.kill();
    await turnsEnded();
    rmSync(folder, { recursive: true, force: true });
  });
  return desktop;
};

/** The clock runs on, and a test can make it jump. */
export const jumpingClock = () =>
  vi.useFakeTimers({
    toFake: ['Date', 'setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'],
    shouldAdvanceTime: true,
  });
