/** One socket to the decision service: opened before anybody asks, proven alive by pings, and opened again when lost. */
import type { ClientOptions, WebSocket } from 'ws';
import { objectOf } from '../../common/jsonFields.ts';
import { tell } from '../pipeline.ts';
import type { OvixServiceCredentials } from '../port.ts';
import {
  OVIX_ERROR_CODES,
  OVIX_LIMITS,
  OVIX_WS_CLOSE,
  type OvixClientFrame,
  type OvixLimits,
  type OvixReadyFrame,
  OvixServerFrame,
  ovixWsUrl,
  sanitizeOvixModelName,
} from '../protocol.ts';
import { Backoff } from './backoff.ts';
import { isAllowedOrigin, originOf } from './origin.ts';
import { fetchTicket, type TicketRefusal, UNREACHABLE } from './ticket.ts';

export interface ConnectionOptions {
  /** null: none are configured. */
  credentials: () => OvixServiceCredentials | null;
  allowInsecureOrigin?: () => boolean;
  log?: (line: string) => void;
  /** How long after the start of the attempt each stage was reached. */
  onTiming?: (timing: { stage: 'ticket' | 'websocket' | 'ready'; ms: number }) => void;
  WebSocket?: new (url: string, options: ClientOptions) => WebSocket;
  /** The longest wait before the first attempt. */
  startupJitterMs?: number;
}

interface ConnectionListener {
  /** `arrivedAt` is by `performance.now`. */
  frame(frame: OvixServerFrame, arrivedAt: number): void;
  malformedAnswer(id: string): void;
  /** The connection was lost; a stop is not told. */
  lost(): void;
}

/** From the request of a ticket to the end of its socket. What an earlier one still hears is ignored. */
interface Attempt {
  ended: AbortController;
  startedAt: number;
  socket?: WebSocket;
  ready?: { limits: OvixLimits; at: number };
  timers: Partial<Record<'ready' | 'ping' | 'pong', NodeJS.Timeout>>;
}

const SOCKET_OPTIONS: ClientOptions = {
  handshakeTimeout: OVIX_LIMITS.handshakeTimeoutMs, // a peer that accepts and stays silent gives no close event
  maxPayload: OVIX_LIMITS.maxInboundBytes,
  followRedirects: false,
  rejectUnauthorized: true,
  perMessageDeflate: false,
};
/** A half-open peer never answers a close. */
const CLOSE_GRACE_MS = 1000;

/** While it is started it has an attempt or waits for the next, unless there is nothing that it may connect to. */
export class OvixConnection {
  readonly #options: ConnectionOptions;
  readonly #listener: ConnectionListener;
  readonly #backoff = new Backoff();
  #started = false;
  #attempt: Attempt | undefined;
  #nextAttempt: NodeJS.Timeout | undefined;
  #preReadyRetried = false;
  #insecureOrigin = false;

  constructor(options: ConnectionOptions, listener: ConnectionListener) {
    this.#options = options;
    this.#listener = listener;
  }

  start(): void {
    if (this.#started) return;
    this.#started = true;
    const { startupJitterMs = OVIX_LIMITS.startupJitterMs } = this.#options;
    if (startupJitterMs > 0) this.#connectIn(Math.random() * startupJitterMs);
    else void this.#connect();
  }

  stop(): void {
    this.#started = false;
    clearTimeout(this.#nextAttempt);
    this.#endAttempt('stopping');
  }

  isStarted(): boolean {
    return this.#started;
  }

  isReady(): boolean {
    const { ready, socket } = this.#attempt ?? {};
    return Boolean(ready && socket && socket.readyState === socket.OPEN);
  }

  /** The service's are never above our own: such a ready frame is invalid. */
  limits(): OvixLimits {
    return this.#attempt?.ready?.limits ?? OVIX_LIMITS;
  }

  refusedInsecureOrigin(): boolean {
    return this.#insecureOrigin;
  }

  /** What is sent into a broken socket is lost, and the listener hears of the loss. */
  send(text: string): void {
    if (this.isReady()) this.#attempt!.socket!.send(text);
  }

  #log(line: string) {
    tell(this.#options.log, `[ovix] ${line}`);
  }

  #connectIn(delayMs: number) {
    this.#nextAttempt = setTimeout(() => void this.#connect(), delayMs).unref();
  }

  #allowedCredentials(): OvixServiceCredentials | null {
    const credentials = this.#options.credentials();
    if (!credentials) return null;
    const refused = !isAllowedOrigin(credentials.baseUrl, this.#options.allowInsecureOrigin?.() === true);
    if (refused && !this.#insecureOrigin) {
      this.#log(`refusing a non-TLS origin (${originOf(credentials.baseUrl)}): Ovix is off`);
    }
    this.#insecureOrigin = refused;
    return refused ? null : credentials;
  }

  async #connect() {
    const credentials = this.#allowedCredentials();
    if (!credentials) return;
    const attempt: Attempt = { ended: new AbortController(), startedAt: performance.now(), timers: {} };
    this.#attempt = attempt;
    try {
      const Socket = this.#options.WebSocket ?? (await import('ws')).WebSocket;
      const answer = await fetchTicket(credentials, attempt.ended.signal);
      if (attempt !== this.#attempt) return;
      if (!('ticket' in answer)) return this.#onConnectFailure(answer);
      this.#reached(attempt, 'ticket');
      this.#watch(attempt, new Socket(ovixWsUrl(credentials.baseUrl, answer.ticket), SOCKET_OPTIONS));
    } catch {
      if (attempt === this.#attempt) this.#onConnectFailure(UNREACHABLE);
    }
  }

  #reached({ startedAt }: Attempt, stage: 'ticket' | 'websocket' | 'ready') {
    tell(this.#options.onTiming, { stage, ms: performance.now() - startedAt });
  }

  #onConnectFailure({ code, retryAfterSeconds = 0 }: TicketRefusal) {
    this.#endAttempt();
    this.#log(`connect failed: ${code}`);
    if (code === OVIX_ERROR_CODES.validation) {
      this.#log(`the ticket endpoint refused our headers (${code}) — this is a client bug`);
    }
    const isLimited = code === OVIX_ERROR_CODES.rateLimited || code === OVIX_ERROR_CODES.quotaExceeded;
    const askedMs = isLimited ? retryAfterSeconds * 1000 : 0;
    this.#connectIn(this.#backoff.next(code === OVIX_ERROR_CODES.unavailable ? OVIX_LIMITS.reprobeDelayMs : askedMs));
  }

  #watch(attempt: Attempt, socket: WebSocket) {
    attempt.socket = socket;
    socket.on('error', () => socket.terminate()); // so that the close follows at once, also after too large a frame
    socket.on('open', () => {
      this.#reached(attempt, 'websocket');
      attempt.timers.ready = this.#dropIn(OVIX_LIMITS.readyTimeoutMs, 'no ready frame within 5 s');
    });
    socket.on('message', (data: Buffer, isBinary) => {
      if (attempt !== this.#attempt) return;
      clearTimeout(attempt.timers.pong); // whatever comes is a sign of life
      if (!isBinary) this.#onText(attempt, data.toString());
    });
    socket.on('close', (code) => {
      if (attempt === this.#attempt) this.#onClosed(code);
    });
  }

  #onText(attempt: Attempt, text: string) {
    const arrivedAt = performance.now();
    let value: unknown;
    try {
      value = JSON.parse(text);
    } catch {
      return; // no frame at all
    }
    const frame = OvixServerFrame.safeParse(value).data;
    if (frame?.t === 'ready') this.#onReady(attempt, frame);
    if (frame) return this.#listener.frame(frame, arrivedAt);
    const { t, id } = objectOf(value);
    if (t === 'answer' && typeof id === 'string') this.#listener.malformedAnswer(id);
    else this.#log('malformed frame dropped');
  }

  #onReady(attempt: Attempt, frame: OvixReadyFrame) {
    attempt.ready = { limits: frame, at: Date.now() };
    this.#preReadyRetried = false;
    this.#reached(attempt, 'ready');
    Object.values(attempt.timers).forEach(clearTimeout);
    attempt.timers.ping = setInterval(() => {
      this.send(JSON.stringify({ t: 'ping' } satisfies OvixClientFrame));
      attempt.timers.pong = this.#dropIn(OVIX_LIMITS.pongTimeoutMs, 'no frame 10 s after a ping (half-open socket)');
    }, OVIX_LIMITS.pingIntervalMs).unref();
    const models = frame.models.slice(0, 5).map(sanitizeOvixModelName).join(', ');
    this.#log(`connected (models ${models}, maxInFlight ${frame.maxInFlight})`);
  }

  #dropIn(delayMs: number, reason: string) {
    return setTimeout(() => {
      this.#log(`${reason} — reconnecting`);
      this.#onClosed(OVIX_WS_CLOSE.idleTimeout, reason);
    }, delayMs).unref();
  }

  #onClosed(code: number, ourReason?: string) {
    const ready = this.#attempt?.ready;
    this.#endAttempt(ourReason);
    // Not by a ready frame alone: a service that says ready and drops at once would be dialled every second.
    if (ready && Date.now() - ready.at >= OVIX_LIMITS.stableConnectionMs) this.#backoff.reset();
    this.#listener.lost();
    if (code === OVIX_WS_CLOSE.replaced) {
      this.#log('socket replaced by another for this device — re-probing in 10 minutes');
      this.#connectIn(this.#backoff.next(OVIX_LIMITS.reprobeDelayMs));
    } else if (!ready && !this.#preReadyRetried) {
      this.#preReadyRetried = true; // this is how a ticket shows that has expired on its way: it earns one more
      void this.#connect();
    } else {
      this.#connectIn(this.#backoff.next());
    }
  }

  /** With a reason, it is we who close the socket. */
  #endAttempt(reason?: string) {
    if (!this.#attempt) return;
    const { ended, timers, socket } = this.#attempt;
    this.#attempt = undefined;
    ended.abort();
    Object.values(timers).forEach(clearTimeout);
    if (!socket || !reason) return;
    socket.close(OVIX_WS_CLOSE.normal, reason);
    setTimeout(() => socket.terminate(), CLOSE_GRACE_MS).unref();
  }
}
