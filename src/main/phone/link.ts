import { hostname } from 'node:os';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { RemoteDevice, RemoteLastEvent, RemotePairingView, RemoteStatus } from '@halvek/shared/ipc/remote';
import { cutText } from '@halvek/shared/values';
import type { Secrets } from '../../runtime/secrets.ts';
import type { AppState } from '../state/index.ts';
import { RelayConnection } from './connection.ts';
import { Devices } from './devices.ts';
import { Pairings } from './pairing.ts';
import { RelayApi, type RelayOptions } from './relayApi.ts';
import type { PhoneServices } from './rpc/methods.ts';
import { PhonePushes } from './rpc/pushes.ts';
import { RemoteRpcRouter } from './rpc/router.ts';
import { RemoteVault } from './vault.ts';
import { DesktopKeys } from './wire/box.ts';
import type { RemoteServerFrame } from './wire/frames.ts';
import { REMOTE_LIMITS } from './wire/limits.ts';

export interface LinkOptions extends PhoneServices, Pick<RelayOptions, 'baseUrl' | 'packaged'> {
  state: PhoneServices['state'] & Pick<AppState, 'broadcast' | 'notify' | 'serviceCredentials'>;
  vaultFile: string;
  /** null: the keyring is not available this time. */
  secrets: Pick<Secrets, 'seal' | 'open'> | null;
  version: string;
  e2e: boolean;
  listen: (name: string, listener: Broadcast) => () => void;
  nativeNotify: (title: string, body: string) => Promise<void>;
}

/** The desktop's end of the phone link. It joins the parts, and tells the window how things stand. */
export class RemoteLinkService {
  readonly #state: LinkOptions['state'];
  readonly #api: RelayApi;
  readonly #connection: RelayConnection;
  readonly #pairings: Pairings;
  readonly #devices: Devices;
  readonly #router: RemoteRpcRouter;
  readonly #stopPushes: (() => void)[];
  #isDialogOpen = false;
  #isStopped = false;
  #lastEvent: RemoteLastEvent | undefined;

  /** Connects at once when a phone is paired. */
  static async open(options: LinkOptions): Promise<RemoteLinkService> {
    const link = new RemoteLinkService(options, await RemoteVault.open(options.vaultFile, options.secrets));
    await link.#devices.restore();
    link.#connection.reconcile();
    return link;
  }

  private constructor(options: LinkOptions, vault: RemoteVault) {
    const { state, chat, baseUrl, packaged, version: appVersion, e2e, listen, nativeNotify } = options;
    const keys = new DesktopKeys(Buffer.from(vault.record.secretKey, 'base64url'));
    const deviceName = cutText(hostname(), REMOTE_LIMITS.deviceNameMaxChars) || 'Halvek Evu';
    const onChanged = (event?: RemoteLastEvent) => this.#emitChanged(event);
    const api = new RelayApi({
      baseUrl,
      packaged,
      vault,
      credentials: () => state.serviceCredentials(),
      desktop: { deviceName, appVersion, desktopPublicKey: keys.publicKey },
      onPhonesDropped: () => this.#devices.dropAll(),
    });
    this.#state = state;
    this.#api = api;
    this.#pairings = new Pairings({ api, keys, deviceName, e2e, onChanged });
    this.#devices = new Devices({
      vault,
      keys,
      api,
      pairings: this.#pairings,
      send: (to, box) => this.#connection.send({ t: 'relay', to, ...box }),
      notify: (message, level) => state.notify(message, level),
      nativeNotify,
      onChanged,
      onRemoved: () => this.#connection.reconcile(),
    });
    this.#connection = new RelayConnection({
      api,
      isWanted: () => this.#isWanted(),
      onFrame: (frame) => this.#onFrame(frame),
      onLost: () => this.#devices.onLost(),
      onChanged,
    });
    this.#router = new RemoteRpcRouter(options, { desktopName: deviceName, appVersion }, this.#devices);
    const pushes = new PhonePushes(state, this.#devices.sessions);
    this.#stopPushes = [
      listen('phone link', (channel, payload) => pushes.handleBroadcast(channel, payload)),
      chat.onMessage((message) => pushes.publishMissionMessage(message)),
      () => pushes.stop(),
    ];
  }

  status(): RemoteStatus {
    const allowPaneControl = this.#state.getSettings().remoteAllowPaneControl;
    return { enabled: this.#isWanted(), ...this.#connection.status, allowPaneControl };
  }

  listDevices(): RemoteDevice[] {
    return this.#devices.list();
  }

  async startPairing(): Promise<RemotePairingView> {
    this.#api.requireConfigured();
    this.#isDialogOpen = true;
    this.#connection.insist();
    return this.#pairings.start();
  }

  /** Never fails. */
  async cancelPairing(): Promise<void> {
    if (!this.#isDialogOpen) return;
    this.#isDialogOpen = false;
    const cancelled = this.#pairings.cancel();
    this.#emitChanged();
    this.#connection.reconcile();
    await cancelled;
  }

  revokeDevice(mobileDeviceId: string): Promise<void> {
    return this.#devices.revoke(mobileDeviceId);
  }

  paneControlChanged(): void {
    if (!this.status().allowPaneControl) this.#devices.sessions.forEach((phone) => phone.unsubscribeAll());
    this.#emitChanged();
  }

  async stop(): Promise<void> {
    this.#isStopped = true;
    for (const stop of this.#stopPushes) stop();
    this.#pairings.stop();
    this.#connection.reconcile();
    await this.#devices.stop();
  }

  #isWanted(): boolean {
    return !this.#isStopped && (this.#isDialogOpen || this.#devices.list().length > 0);
  }

  #onFrame(frame: RemoteServerFrame): void {
    const devices = this.#devices;
    switch (frame.t) {
      case 'relay': {
        const phone = devices.sessions.get(frame.from);
        if (phone) return this.#router.handleRelay(phone, frame);
        return console.warn(`[remote] relay from unknown peer ${frame.from} dropped`);
      }
      case 'paired':
        return devices.onPaired(frame);
      case 'device_revoked':
        return devices.onRevokedByRelay(frame.mobileDeviceId);
      case 'ready':
        devices.onReady(frame.peers);
        return this.#emitChanged();
      case 'presence':
        devices.setOnline(frame.peerId, frame.online);
        return this.#emitChanged();
      case 'revoked':
        return this.#pairings.close();
    }
  }

  #emitChanged(event = this.#lastEvent): void {
    this.#lastEvent = event;
    this.#state.broadcast('remote:changed', {
      status: this.status(),
      pairing: this.#pairings.view(),
      devices: this.listDevices(),
      ...(event && { lastEvent: event }),
    });
  }
}
