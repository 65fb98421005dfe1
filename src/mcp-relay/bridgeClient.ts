/** The relay's connection to the app. It outlives interruptions, but not the app. */
import { once } from 'node:events';
import { createConnection, type Socket } from 'node:net';
import { lineSplitter } from '@halvek/shared/lines';
import type { RelayFrame, RelayIdentity } from '@halvek/shared/relayProtocol';

const FIRST_RECONNECT_MS = 200;
const MAX_RECONNECT_MS = 5000;
const GIVE_UP_MS = 120_000;
const MAX_WAIT_MS = 30_000;

const reconnecting = (message: string): Error => new Error(`[BRIDGE_RECONNECTING] ${message}`);

type Options = {
  socket: string;
  identity: RelayIdentity & { token: string };
  onGiveUp: () => void; // the app has been gone for too long
};

export class BridgeClient {
  readonly #options: Options;
  readonly #calls = new Map<number, PromiseWithResolvers<unknown>>();
  readonly #waiting = new Set<() => void>();
  #socket: Socket | null = null;
  #connected = false;
  #closed = false;
  #lastId = 0;
  #downSince: number | null = null;
  #delay = FIRST_RECONNECT_MS;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: Options) {
    this.#options = options;
  }

  get isConnected(): boolean {
    return this.#connected;
  }

  /** Fails when the app cannot be reached; after that, only calls do. */
  async connect(): Promise<void> {
    try {
      await once(this.#open(), 'connect');
    } catch (error) {
      this.close();
      throw error;
    }
  }

  /** The signal tells the app that nobody waits any more; the app decides whether the call can still be stopped. */
  async call(method: RelayFrame['method'], params?: Record<string, unknown>, signal?: AbortSignal): Promise<unknown> {
    if (this.#closed) throw reconnecting('The relay is shutting down.');
    if (!this.#connected) await this.#connection();
    signal?.throwIfAborted();

    const id = this.#send(method, params);
    const call = Promise.withResolvers<unknown>();
    this.#calls.set(id, call);
    const cancel = (): void => void this.#send('cancelCall', { id });
    signal?.addEventListener('abort', cancel);
    try {
      return await call.promise;
    } finally {
      signal?.removeEventListener('abort', cancel);
    }
  }

  close(): void {
    this.#closed = true;
    clearTimeout(this.#timer);
    this.#socket?.destroy();
  }

  #send(method: RelayFrame['method'], params?: Record<string, unknown>): number {
    const frame: RelayFrame = { id: ++this.#lastId, method, ...this.#options.identity, params };
    this.#socket?.write(`${JSON.stringify(frame)}\n`);
    return frame.id;
  }

  #connection(): Promise<void> {
    return new Promise((resolve, reject) => {
      const proceed = (): void => {
        clearTimeout(timer);
        resolve();
      };
      const timer = setTimeout(() => {
        this.#waiting.delete(proceed);
        reject(
          reconnecting('The Evu app is not reachable right now; still reconnecting. Call again in a few seconds.'),
        );
      }, MAX_WAIT_MS);
      this.#waiting.add(proceed);
    });
  }

  #open(): Socket {
    const socket = createConnection(this.#options.socket);
    this.#socket = socket;
    socket.setEncoding('utf8');
    socket.on('connect', () => this.#up());
    socket.on(
      'data',
      lineSplitter((line) => this.#receive(line)),
    );
    socket.on('error', () => {}); // "close" follows
    socket.on('close', () => {
      if (socket === this.#socket) this.#down();
    });
    return socket;
  }

  #up(): void {
    this.#connected = true;
    this.#downSince = null;
    this.#delay = FIRST_RECONNECT_MS;
    for (const proceed of this.#waiting) proceed();
    this.#waiting.clear();
  }

  #down(): void {
    this.#connected = false;
    this.#downSince ??= Date.now();
    const lost = reconnecting(
      'The connection to the Evu app dropped while this call was running; it is reconnecting. ' +
        'The call may or may not have taken effect — check state, then call again.',
    );
    for (const call of this.#calls.values()) call.reject(lost);
    this.#calls.clear();

    if (this.#closed) return;
    if (Date.now() - this.#downSince >= GIVE_UP_MS) {
      this.close();
      this.#options.onGiveUp();
      return;
    }
    this.#timer = setTimeout(() => this.#open(), this.#delay);
    this.#delay = Math.min(this.#delay * 2, MAX_RECONNECT_MS);
  }

  #receive(line: string): void {
    let reply: { id?: unknown; ok?: unknown; result?: unknown; code?: string; message?: string } | null;
    try {
      reply = JSON.parse(line);
    } catch {
      return;
    }
    const id = reply?.id as number;
    const call = this.#calls.get(id);
    if (!reply || !call) return;
    this.#calls.delete(id);
    if (reply.ok) call.resolve(reply.result);
    else call.reject(new Error(`[${reply.code ?? 'ERROR'}] ${reply.message ?? 'falhou'}`));
  }
}
