import type { ScreenReader } from '../../panes/screenReader.ts';
import type { Box } from '../wire/box.ts';
import { createRemoteEnvelopeSender, type RemoteBody } from '../wire/envelope.ts';
import type { RemoteClaim } from '../wire/frames.ts';
import type { RemoteEvents } from '../wire/records.ts';
import type { RemoteReplayGuard } from '../wire/replayGuard.ts';
import { RemoteUploads } from './uploads.ts';

/** Output that waits for its turn to be sent. */
export interface PaneSubscription {
  buffer: string;
  /** For a pane that keeps a screen. */
  reader: ScreenReader;
  timer?: NodeJS.Timeout | undefined;
}

export interface SessionOptions {
  id: string;
  phonePublicKey: string;
  sharedKey: Uint8Array;
  /** The nonce of the QR code by which it came, which each "hello" must repeat. */
  qn: Uint8Array;
  /** Until it has done so once, it is only the relay's word. */
  pending: RemoteClaim | null;
  guard: RemoteReplayGuard;
  /** Lost while the relay is away. */
  send: (box: Box) => void;
}

/** All that the desktop holds of one phone while it runs. */
export class RemotePeerSession {
  readonly id: string;
  readonly phonePublicKey: string;
  readonly sharedKey: Uint8Array;
  readonly qn: Uint8Array;
  pending: RemoteClaim | null;
  guard: RemoteReplayGuard;
  /** False once it is removed or replaced: what is still under way for it is dropped. */
  isLive = true;
  inFlight = 0;
  /** The phone's envelopes are admitted one at a time. */
  admitting: Promise<void> = Promise.resolve();
  readonly uploads = new RemoteUploads();
  /** The mission of each file that it has committed. */
  readonly attachmentIds = new Map<string, string>();
  readonly subscriptions = new Map<string, PaneSubscription>();
  readonly #send: SessionOptions['send'];
  #seal: ReturnType<typeof createRemoteEnvelopeSender>;
  #online = false;

  constructor({ id, phonePublicKey, sharedKey, qn, pending, guard, send }: SessionOptions) {
    this.id = id;
    this.phonePublicKey = phonePublicKey;
    this.sharedKey = sharedKey;
    this.qn = qn;
    this.pending = pending;
    this.guard = guard;
    this.#send = send;
    this.#seal = createRemoteEnvelopeSender(sharedKey);
  }

  get online(): boolean {
    return this.#online;
  }

  set online(online: boolean) {
    this.#online = online;
    if (!online) this.unsubscribeAll();
  }

  /** Each connection to the relay numbers its envelopes anew. */
  resetConnection(): void {
    this.#seal = createRemoteEnvelopeSender(this.sharedKey);
    this.online = false;
  }

  end(): void {
    this.isLive = false;
    this.online = false;
  }

  unsubscribe(paneId: string): void {
    clearTimeout(this.subscriptions.get(paneId)?.timer);
    this.subscriptions.delete(paneId);
  }

  unsubscribeAll(): void {
    for (const paneId of this.subscriptions.keys()) this.unsubscribe(paneId);
  }

  /** False for a body that no envelope holds. */
  send(body: RemoteBody): boolean {
    if (!this.isLive) return true;
    const box = this.#seal(body);
    if (box) this.#send(box);
    else console.warn(`[remote] could not seal ${body.k} for ${this.id}: too large`);
    return box !== null;
  }

  /** A phone that has proven nothing yet is told nothing. */
  tell<E extends keyof RemoteEvents>(event: E, data: RemoteEvents[E]): void {
    if (!this.pending) this.send({ k: 'evt', e: event, d: data });
  }
}
