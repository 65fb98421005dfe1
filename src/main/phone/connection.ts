import type { RemoteStatus } from '@halvek/shared/ipc/remote';
import { WebSocket } from 'ws';
import { parseObject } from '../common/jsonFields.ts';
import { NOT_CONFIGURED, type RelayApi } from './relayApi.ts';
import { RemoteError } from './remoteError.ts';
import { REMOTE_WS_CLOSE as CLOSE, type RemoteClientFrame, RemoteServerFrame, remoteWsUrl } from './wire/frames.ts';
import { REMOTE_LIMITS as LIMITS } from './wire/limits.ts';

interface ConnectionOptions {
  api: RelayApi;
  /** There is a socket only while a phone is paired or being paired. */
  isWanted: () => boolean;
  onFrame: (frame: RemoteServerFrame) => void;
  /** The socket has gone, and with it all that we knew of the phones' presence. */
  onLost: () => void;
  onChanged: () => void;
}

const HANDSHAKE_TIMEOUT_MS = 15_000;
/** The least time between attempts once the relay has revoked this desktop. */
const SLOW_RETRY_MS = 60_000;
/** A relay that does not answer our goodbye keeps the socket no longer. */
const CLOSE_TIMEOUT_MS = 2000;
/** In bytes, of which a frame's character has up to three. */
const MAX_PAYLOAD = 4 * LIMITS.wsMaxFrameBytes;

const TAKEN_OVER = 'Halvek Remote was taken over by another computer — reconnecting in 5 minutes.';
const BLOCKED = 'Halvek Remote is connected from another computer. Open the Sync screen to reconnect here.';

/** One try at a connection, from its ticket to its end. What comes of one that is no longer the present is dropped. */
interface Attempt {
  socket?: WebSocket;
  heartbeat?: NodeJS.Timeout;
  /** For the handshake, or for any frame after a ping. */
  deadline?: NodeJS.Timeout;
}

/** The one socket to the relay: kept alive, and brought back whenever it is lost. */
export class RelayConnection {
  status: Pick<RemoteStatus, 'connection' | 'reason' | 'takenOver' | 'notConfigured'> = { connection: 'offline' };
  readonly #options: ConnectionOptions;
  #attempt: Attempt | null = null;
  #reconnect: NodeJS.Timeout | undefined;
  #backoffMs = 0;
  #slowRetry = false;
  /** Two computers with one identity would throw each other out for ever: the second time, this one gives up. */
  #replacedAt: number | null = null;
  #isBlocked = false;

  constructor(options: ConnectionOptions) {
    this.#options = options;
  }

  /** The only place that decides whether the socket runs. */
  reconcile(): void {
    if (this.#isBlocked) return;
    if (this.#options.isWanted()) {
      if (!this.#attempt && !this.#reconnect) void this.#connect();
    } else {
      this.#cancelReconnect();
      this.#abandon(CLOSE.normal, 'idle');
      this.#set('offline');
    }
  }

  /** The person asks for it: no wait and no block holds any longer. */
  insist(): void {
    this.#isBlocked = false;
    this.#replacedAt = null;
    this.#cancelReconnect();
    this.reconcile();
  }

  send(frame: RemoteClientFrame): void {
    const socket = this.#attempt?.socket;
    if (socket?.readyState === WebSocket.OPEN) socket.send(JSON.stringify(frame));
  }

  async #connect(): Promise<void> {
    const attempt: Attempt = (this.#attempt = {});
    if (!this.#slowRetry) this.#set('connecting');
    try {
      const { api } = this.#options;
      const { ticket, refused } = await api.issueTicket();
      if (this.#attempt === attempt) this.#open(attempt, remoteWsUrl(api.requireConfigured(), ticket), refused);
    } catch (error) {
      if (this.#attempt !== attempt) return;
      this.#attempt = null;
      const code = error instanceof RemoteError ? error.code : 'SERVER_UNREACHABLE';
      console.warn(`[remote] connect failed: ${code}`);
      this.#set('error', (error as Error).message, code === NOT_CONFIGURED ? { notConfigured: true } : {});
      if (code !== NOT_CONFIGURED) this.#backOff();
    }
  }

  #open(attempt: Attempt, url: string, refused: () => void): void {
    const socket = new WebSocket(url, { maxPayload: MAX_PAYLOAD, perMessageDeflate: false });
    const expect = (what: string, ms: number) => {
      clearTimeout(attempt.deadline);
      attempt.deadline = setTimeout(() => this.#drop(`${what} timeout`), ms);
    };
    let lastFrameAt = 0;
    const noteLife = () => {
      lastFrameAt = Date.now();
      clearTimeout(attempt.deadline);
    };
    attempt.socket = socket;
    expect('handshake', HANDSHAKE_TIMEOUT_MS);

    socket.on('error', () => {}); // a close follows
    socket.on('open', () => {
      noteLife();
      attempt.heartbeat = setInterval(() => {
        if (Date.now() - lastFrameAt > LIMITS.idleTimeoutMs) return this.#drop('idle timeout'); // the computer has slept
        this.send({ t: 'ping' });
        expect('pong', LIMITS.pongTimeoutMs);
      }, LIMITS.heartbeatIntervalMs);
    });
    socket.on('message', (data: Buffer, isBinary) => {
      if (this.#attempt !== attempt) return;
      noteLife();
      if (isBinary) this.#drop('binary frame from the relay', CLOSE.protocolError);
      else this.#onText(attempt, data.toString());
    });
    socket.on('close', (code) => {
      if (this.#attempt !== attempt) return;
      if (code === CLOSE.unauthorized) refused();
      this.#abandon();
      this.#onClosed(code);
    });
  }

  #onText(attempt: Attempt, text: string): void {
    if (text.length > LIMITS.wsMaxFrameBytes) return this.#drop('oversized frame from the relay', CLOSE.protocolError);
    const value = parseObject(text);
    if (!value) return;
    const { data: frame } = RemoteServerFrame.safeParse(value);
    if (!frame) return console.warn('[remote] malformed frame from relay dropped');
    this.#options.onFrame(frame);
    if (frame.t === 'error') console.warn(`[remote] relay error ${frame.code}`);
    if (frame.t === 'revoked') {
      this.#slowRetry = true;
      this.#set('error', `Remote paused: ${frame.reason}`);
    }
    if (frame.t === 'ready') {
      this.#backoffMs = 0;
      this.#slowRetry = false;
      if (this.#attempt === attempt) this.#set('online'); // its list may have taken our last phone
    }
  }

  /** For a relay that is dead or misbehaves. */
  #drop(reason: string, code = CLOSE.normal): void {
    console.warn(`[remote] ${reason} — reconnecting`);
    this.#abandon(code, reason);
    this.#onClosed(code);
  }

  #abandon(code?: number, reason?: string): void {
    const { socket, heartbeat, deadline } = this.#attempt ?? {};
    this.#attempt = null;
    clearInterval(heartbeat);
    clearTimeout(deadline);
    if (!socket) return;
    socket.close(code, reason);
    setTimeout(() => socket.terminate(), CLOSE_TIMEOUT_MS).unref();
    this.#options.onLost();
  }

  #onClosed(code: number): void {
    if (code === CLOSE.replaced) return this.#onReplaced();
    if (code === CLOSE.revoked) this.#slowRetry = true;
    if (code === CLOSE.backpressure) console.warn('[remote] disconnected: backpressure (slow receiver) — reconnecting');
    // After a revocation its reason stays in view.
    if (!this.#slowRetry || this.status.connection !== 'error') this.status = { connection: 'connecting' };
    this.#options.onChanged();
    this.#backOff();
  }

  #onReplaced(): void {
    const now = Date.now();
    this.#isBlocked = this.#replacedAt !== null && now - this.#replacedAt <= LIMITS.desktopReplacedGiveUpWindowMs;
    this.#set('error', this.#isBlocked ? BLOCKED : TAKEN_OVER, { takenOver: true });
    if (this.#isBlocked) return;
    this.#replacedAt = now;
    this.#reconnectIn(LIMITS.desktopReplacedReconnectDelayMs);
  }

  #backOff(): void {
    this.#backoffMs = Math.min(LIMITS.reconnectMaxDelayMs, this.#backoffMs * 2 || LIMITS.reconnectBaseDelayMs);
    const delay = this.#backoffMs * (0.8 + 0.4 * Math.random()); // so that not all desktops come back at once
    this.#reconnectIn(this.#slowRetry ? Math.max(SLOW_RETRY_MS, delay) : delay);
  }

  #reconnectIn(ms: number): void {
    this.#reconnect = setTimeout(() => {
      this.#reconnect = undefined;
      this.reconcile();
    }, ms);
  }

  #cancelReconnect(): void {
    clearTimeout(this.#reconnect);
    this.#reconnect = undefined;
  }

  #set(
    connection: RemoteStatus['connection'],
    reason?: string,
    cause: Pick<RemoteStatus, 'takenOver' | 'notConfigured'> = {},
  ): void {
    if (connection === this.status.connection && reason === this.status.reason) return;
    this.status = { connection, ...(reason !== undefined && { reason }), ...cause };
    this.#options.onChanged();
  }
}
