import type { RemoteDevice, RemoteLastEvent } from '@halvek/shared/ipc/remote';
import { sanitizeDeviceName } from './deviceName.ts';
import type { Pairings } from './pairing.ts';
import { NOT_CONFIGURED, type RelayApi } from './relayApi.ts';
import { RemoteError } from './remoteError.ts';
import type { Trust } from './rpc/router.ts';
import { RemotePeerSession, type SessionOptions } from './rpc/session.ts';
import { say } from './texts.ts';
import type { RemoteVault, TrustedDevice } from './vault.ts';
import type { Box, DesktopKeys } from './wire/box.ts';
import { RemoteClaim, type RemotePeer } from './wire/frames.ts';
import { REMOTE_LIMITS } from './wire/limits.ts';
import type { Params } from './wire/methods.ts';
import { RemoteReplayGuard } from './wire/replayGuard.ts';

interface DevicesOptions {
  vault: RemoteVault;
  keys: DesktopKeys;
  api: RelayApi;
  pairings: Pairings;
  send: (to: string, box: Box) => void;
  notify: (message: string, level: 'info' | 'warn') => void;
  /** By the system, so that it is seen whatever the window shows. */
  nativeNotify: (title: string, body: string) => Promise<void>;
  onChanged: (event?: RemoteLastEvent) => void;
  /** With the last phone, the need for a socket goes. */
  onRemoved: () => void;
}

const LAST_SEEN_SAVE_DEBOUNCE_MS = 5000;
const REMOVAL_RETRY_MS = 5 * 60_000;
const SAVE_RETRY_MS = 30_000;
/** One frame of the relay can name thousands. So many are awaited, and so many reported, at a time. */
const MAX_STRANGERS = 16;

/**
 * Which phones may steer this desktop. The relay's word makes a phone pending; only the nonce of the QR code, which the
 * relay never sees, makes it trusted.
 */
export class Devices implements Trust {
  readonly sessions = new Map<string, RemotePeerSession>();
  readonly #options: DevicesOptions;
  readonly #helloDeadlines = new Map<string, NodeJS.Timeout>();
  readonly #rejecting = new Set<string>();
  /** When each was removed. With a fresh guard, its old envelopes would run again until they are stale. */
  readonly #removedKeys = new Map<string, number>();
  #saveTimer: NodeJS.Timeout | undefined;
  #removalTimer: NodeJS.Timeout | undefined;
  #isStopped = false;

  constructor(options: DevicesOptions) {
    this.#options = options;
  }

  get #stored(): TrustedDevice[] {
    return this.#options.vault.record.devices;
  }

  list(): RemoteDevice[] {
    return this.#stored.map(({ mobileDeviceId, deviceName, platform, pairedAt, lastSeenAt }) => {
      const online = this.sessions.get(mobileDeviceId)?.online ?? false;
      return { mobileDeviceId, deviceName, platform, pairedAt, lastSeenAt, online };
    });
  }

  /** Gives the stored phones their sessions. */
  async restore(): Promise<void> {
    this.#reportRemovals();
    let cold = 0;
    for (const device of this.#stored) {
      const { mobileDeviceId: id, phonePublicKey, qn } = device;
      const guard = RemoteReplayGuard.restore(device.replay);
      try {
        this.#put({ id, phonePublicKey, qn: Buffer.from(qn, 'base64url'), pending: null, guard });
        device.replay = guard.serialize();
        if (guard.restoredCold) cold++;
      } catch (error) {
        console.warn(`[remote] stored device ${id} is unusable: ${(error as Error).message}`);
      }
    }
    if (cold === 0) return;
    await this.#save('restored replay state'); // else each start would begin the wait anew
    console.warn(`[remote] replay state missing for ${cold} phone(s): their commands resume after the cold window`);
    this.#options.notify(say('replayReset'), 'warn');
  }

  /** The relay's list of our phones, at the beginning of each connection. */
  onReady(listed: readonly RemotePeer[]): void {
    const { removed } = this.#options.vault.record;
    const peers = listed.filter(({ id }) => !removed.includes(id)); // no strangers: it has yet to hear of them
    for (const device of this.#stored) {
      const peer = peers.find(({ id }) => id === device.mobileDeviceId);
      if (!peer) void this.#dropDevice(device);
      else if ((peer.phonePublicKey ?? device.phonePublicKey) !== device.phonePublicKey) {
        console.warn(
          `[remote] SECURITY: relay reports a different key for trusted phone ${peer.id}; keeping the stored key`,
        );
      }
    }
    for (const { id, online, ...peer } of peers) {
      if (!this.#find(id) && !this.sessions.has(id)) {
        const { data: claim } = RemoteClaim.safeParse({ ...peer, mobileDeviceId: id });
        if (claim) this.onPaired(claim);
        else void this.#reject(id, peer.deviceName, peer.phonePublicKey);
      }
      this.setOnline(id, online);
    }
  }

  setOnline(id: string, online: boolean): void {
    const phone = this.sessions.get(id);
    const isSeen = online || phone?.online;
    if (phone) phone.online = online;
    const device = this.#find(id);
    if (!device || !isSeen) return;
    device.lastSeenAt = Date.now();
    this.#saveSoon();
  }

  /** The relay has gone, and with it all phones. */
  onLost(): void {
    for (const phone of this.sessions.values()) {
      this.setOnline(phone.id, false);
      phone.resetConnection();
    }
  }

  onPaired(claim: RemoteClaim): void {
    const { pairings, onChanged } = this.#options;
    const { mobileDeviceId: id, deviceName, phonePublicKey, pairingId } = claim;
    const proof = pairings.validProof(pairingId);
    const stored = this.#find(id);
    if (stored && !proof) return; // the frame of its own pairing, once more
    const reject = () => void this.#reject(id, deviceName, phonePublicKey);
    if (!proof || !this.#isFreshKey(id, phonePublicKey) || this.#helloDeadlines.size >= MAX_STRANGERS) return reject();

    const { record } = this.#options.vault;
    record.removed = record.removed.filter((other) => other !== id);
    // One that pairs again keeps its guard: its last commands are still fresh enough to be replayed.
    const guard = stored ? RemoteReplayGuard.restore(stored.replay) : new RemoteReplayGuard();
    this.#put({ id, phonePublicKey, qn: proof.qn, pending: claim, guard });
    this.#helloDeadlines.set(id, setTimeout(reject, proof.helloDeadline - Date.now()));
    pairings.close(pairingId);
    onChanged();
  }

  onHello(phone: RemotePeerSession, hello: Params<'hello'>): void {
    const names = { deviceName: sanitizeDeviceName(hello.deviceName), appVersion: hello.appVersion };
    if (phone.pending) return void this.#trust(phone, phone.pending, { ...names, qn: hello.qn });
    const device = this.#find(phone.id);
    if (!device || device.deviceName === names.deviceName) return;
    Object.assign(device, names);
    this.#saveSoon();
    this.#options.onChanged();
  }

  onTrustRejected({ id, pending, phonePublicKey }: RemotePeerSession): void {
    void this.#reject(id, pending!.deviceName, phonePublicKey);
  }

  async persistReplay({ id, guard }: RemotePeerSession): Promise<void> {
    const device = this.#find(id);
    if (!device) throw new Error('device is not trusted');
    device.replay = guard.serialize();
    await this.#options.vault.save();
  }

  /** The person's wish, which holds here at once. A relay that is away is told later. */
  async revoke(id: string): Promise<void> {
    const device = this.#find(id);
    if (!device) throw new RemoteError('NOT_FOUND', 'Device not found.');
    this.sessions.get(id)?.tell('remote.revoked', {});
    this.#options.vault.record.removed.push(id);
    const isSaved = await this.#dropDevice(device);
    await this.#reportRemoval(id);
    const mayReturn = !isSaved && this.#options.vault.record.removed.includes(id); // the relay still lists it
    if (mayReturn) this.#options.notify(say('removalUnsaved', { name: device.deviceName }), 'warn');
  }

  /** Not at a connection: after the last phone there is none. */
  #reportRemovals(): void {
    for (const id of this.#options.vault.record.removed) void this.#reportRemoval(id);
  }

  async #reportRemoval(id: string): Promise<void> {
    const { api, vault } = this.#options;
    if (!api.isRegistered()) return; // another relay, which knows no phone of ours, or none
    try {
      await api.deleteDevice(id);
    } catch (error) {
      if ((error as RemoteError).code === NOT_CONFIGURED) return;
      console.warn(`[remote] the relay is told of a removed phone later: ${(error as Error).message}`);
      clearTimeout(this.#removalTimer);
      if (!this.#isStopped) this.#removalTimer = setTimeout(() => this.#reportRemovals(), REMOVAL_RETRY_MS);
      return;
    }
    vault.record.removed = vault.record.removed.filter((other) => other !== id);
    await this.#save('reported removal');
  }

  onRevokedByRelay(id: string): void {
    const device = this.#find(id);
    if (device) void this.#dropDevice(device);
    else this.#forget(id);
  }

  /** Whoever calls this saves the vault. */
  dropAll(): void {
    const { vault, pairings, notify, onChanged, onRemoved } = this.#options;
    const hadPhones = this.#stored.length > 0;
    for (const id of this.sessions.keys()) this.#forget(id);
    Object.assign(vault.record, { devices: [], removed: [] });
    pairings.forgetAll();
    const message = say('identityChanged');
    if (hadPhones) notify(message, 'warn');
    onChanged(hadPhones ? { type: 'revoked', message } : undefined);
    onRemoved();
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    clearTimeout(this.#removalTimer);
    for (const id of this.sessions.keys()) this.#end(id);
    if (this.#saveTimer) await this.#save('last-seen');
  }

  #find(id: string): TrustedDevice | undefined {
    return this.#stored.find(({ mobileDeviceId }) => mobileDeviceId === id);
  }

  #put(phone: Omit<SessionOptions, 'sharedKey' | 'send'>): void {
    const { keys, send } = this.#options;
    const { id, phonePublicKey } = phone;
    const sharedKey = keys.deriveSharedKey(phonePublicKey);
    const session = new RemotePeerSession({ ...phone, sharedKey, send: (box) => send(id, box) });
    session.online = this.sessions.get(id)?.online ?? false;
    this.#end(id);
    this.sessions.set(id, session);
  }

  /** With one key under two ids, the relay could have each command of a phone run twice. */
  #isFreshKey(id: string, phonePublicKey: string): boolean {
    const { keys } = this.#options;
    const hash = keys.keyHash(phonePublicKey);
    const known = [
      keys.publicKey,
      ...this.#stored.flatMap((device) => (device.mobileDeviceId === id ? [] : device.phonePublicKey)),
      ...[...this.sessions.values()].flatMap((phone) => (phone.id === id ? [] : phone.phonePublicKey)),
    ];
    this.#pruneRemovedKeys();
    if (hash && !this.#removedKeys.has(hash) && !known.some((key) => keys.keyHash(key) === hash)) return true;
    console.warn(`[remote] SECURITY: paired phone ${id} ${hash ? 'reuses a known' : 'has a low-order'} public key`);
    return false;
  }

  async #trust(phone: RemotePeerSession, claim: RemoteClaim, hello: Params<'hello'>): Promise<void> {
    const { vault, pairings, notify, nativeNotify, onChanged } = this.#options;
    const { mobileDeviceId, platform, phonePublicKey, pairingId } = claim;
    const { deviceName } = hello;
    const now = Date.now();
    phone.pending = null;
    this.#cancelDeadline(phone.id);
    pairings.forgetProof(pairingId);
    vault.record.devices = [
      ...this.#stored.filter((device) => device.mobileDeviceId !== mobileDeviceId),
      {
        mobileDeviceId,
        platform,
        phonePublicKey,
        ...hello,
        replay: phone.guard.serialize(),
        pairedAt: now,
        lastSeenAt: now,
      },
    ];
    // With the list that holds the phone, or the dialog could not tell this pairing from an earlier one.
    onChanged({ type: 'paired', deviceName });
    notify(say('paired', { name: deviceName }), 'info');
    nativeNotify('Halvek Evu', say('devicePairedBody', { name: deviceName })).catch((error: Error) =>
      console.warn(`[remote] native notification failed: ${error.message}`),
    );
    await this.#save('paired phone');
  }

  async #reject(id: string, name: string, phonePublicKey: string | undefined): Promise<void> {
    const { api, notify, onChanged } = this.#options;
    this.#forget(id, phonePublicKey);
    if (this.#rejecting.has(id) || this.#rejecting.size >= MAX_STRANGERS) return;
    this.#rejecting.add(id);
    const deviceName = sanitizeDeviceName(name);
    const message = say('rejected', { name: deviceName });
    notify(message, 'warn');
    onChanged({ type: 'error', deviceName, message });
    await api
      .deleteDevice(id)
      .catch((error: Error) => console.warn(`[remote] revoking rejected phone failed: ${error.message}`));
    this.#rejecting.delete(id);
  }

  async #dropDevice(device: TrustedDevice): Promise<boolean> {
    const { vault, onChanged, onRemoved } = this.#options;
    this.#forget(device.mobileDeviceId, device.phonePublicKey);
    vault.record.devices = this.#stored.filter((other) => other !== device);
    onChanged({ type: 'revoked', deviceName: device.deviceName });
    onRemoved();
    return this.#save('revocation');
  }

  #forget(id: string, phonePublicKey = this.sessions.get(id)?.phonePublicKey): void {
    const hash = phonePublicKey && this.#options.keys.keyHash(phonePublicKey);
    this.#pruneRemovedKeys();
    if (hash) {
      this.#removedKeys.delete(hash); // the eldest stay in front
      this.#removedKeys.set(hash, Date.now());
    }
    this.#end(id);
  }

  #pruneRemovedKeys(): void {
    for (const [hash, at] of this.#removedKeys) {
      if (Date.now() - at <= REMOTE_LIMITS.replaySessionRetentionMs) return;
      this.#removedKeys.delete(hash);
    }
  }

  #end(id: string): void {
    this.#cancelDeadline(id);
    this.sessions.get(id)?.end();
    this.sessions.delete(id);
  }

  #cancelDeadline(id: string): void {
    clearTimeout(this.#helloDeadlines.get(id));
    this.#helloDeadlines.delete(id);
  }

  #saveSoon(): void {
    this.#saveTimer ??= setTimeout(() => void this.#save('last-seen'), LAST_SEEN_SAVE_DEBOUNCE_MS);
  }

  /** False when it was not written. It is tried again then: a phone that was removed would be back after a restart. */
  async #save(what: string): Promise<boolean> {
    clearTimeout(this.#saveTimer);
    this.#saveTimer = undefined;
    try {
      await this.#options.vault.save();
      return true;
    } catch (error) {
      console.error(`[remote] could not persist ${what}: ${(error as Error).message}`);
      if (!this.#isStopped) this.#saveTimer ??= setTimeout(() => void this.#save(what), SAVE_RETRY_MS);
      return false;
    }
  }
}
