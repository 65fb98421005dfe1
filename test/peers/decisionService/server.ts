/**
 * Stands in for the decision service: a real server on loopback. It shares no code with the client, so that a mistake
 * there cannot cancel out, and it is strict.
 *
 *   const service = await startDecisionService({ tls: folder });
 *   service.reply = { answers: { which: choice('opus'), fits: noul(0.9) } };
 *   const app = await startApp({ env: service.env });
 *   await service.connected();
 */
import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { readFileSync } from 'node:fs';
import http from 'node:http';
import https from 'node:https';
import type { AddressInfo, Socket } from 'node:net';
import path from 'node:path';
import type { Duplex } from 'node:stream';
import { type WebSocket, WebSocketServer } from 'ws';
import { ACCESS_KEY } from '../accessKey.ts';
import { ClientFrame, type DecideFrame } from './frames.ts';

export const choice = (label: string, confidence = 0.95) => ({ type: 'choice', choice: label, confidence }) as const;
export const score = (value: number, confidence = 0.95) => ({ type: 'score', score: value, confidence }) as const;
export const noul = (value: number) => ({ type: 'noul', noul: value }) as const;

/** A new pane gets the reviewer on haiku, and its report is accepted. */
export const PANE_ANSWERS = {
  which_agent: choice('reviewer'),
  any_agent_suitable: noul(0.9),
  which_model: choice('haiku'),
  model_fits: noul(0.9),
  task_difficulty: score(1),
  admit_pane: choice('admit'),
  next_action: choice('succeed'),
  model_was_wrong: noul(0.1),
};

export type Reply =
  | 'silence'
  /** By the name of the question; those that were not asked are left out. */
  | { answers: Record<string, object>; delayMs?: number }
  | { error: string }
  | { raw: string }
  | { close: number };

/** In place of a ticket. */
export type TicketReply = 'hang' | { status: number; body?: object | string; headers?: Record<string, string> };

export interface DecisionServiceOptions {
  /** The port of an earlier service, to come back in its place. */
  port?: number;
  /** A folder for a new certificate. Without one it speaks http, which needs the setting `allowInsecureOvixOrigin`. */
  tls?: string;
}

const makeCertificate = (folder: string) => {
  const [key, cert] = ['key', 'cert'].map((name) => path.join(folder, `decisions-${name}.pem`)) as [string, string];
  const request = 'req -x509 -newkey ec -pkeyopt ec_paramgen_curve:prime256v1 -nodes -days 2 -subj /CN=stand-in';
  const args = [...request.split(' '), '-addext', 'subjectAltName=IP:127.0.0.1', '-keyout', key, '-out', cert];
  execFileSync('openssl', args, { stdio: 'pipe' });
  return { file: cert, key: readFileSync(key), cert: readFileSync(cert) };
};

export class DecisionService {
  /** The only one that it takes. */
  readonly key = ACCESS_KEY;
  reply: Reply | ((frame: DecideFrame) => Reply) = { answers: {} };
  /** For the next requests, in turn; when none is left, they get tickets. */
  ticketReplies: TicketReply[] = [];
  /** What the next sockets do wrong, in turn. A "deaf" one says ready and then reads nothing. */
  socketFaults: ('hanging handshake' | 'no ready frame' | 'deaf')[] = [];
  /** Fields of the ready frame, in place of the usual ones. */
  ready: object = {};
  /** Answers what the maker's other services are asked, which lie at the same address. */
  others: http.RequestListener | undefined;

  /** All that has come. */
  readonly requests: { url: string; deviceId: unknown }[] = [];
  readonly usedTickets: string[] = [];
  readonly frames: ClientFrame[] = [];
  readonly closes: { code: number; reason: string }[] = [];

  readonly #server: http.Server;
  readonly #certificate: ReturnType<typeof makeCertificate> | undefined;
  readonly #upgrader = new WebSocketServer({ noServer: true, maxPayload: 65_536 }); // closes with 1009 above it
  readonly #deviceOfTicket = new Map<string, string>();
  readonly #socketOfDevice = new Map<string, WebSocket>();
  readonly #connections = new Set<Socket>();
  readonly #news = new EventEmitter();
  port = 0;

  constructor(tls?: string) {
    this.#certificate = tls ? makeCertificate(tls) : undefined;
    this.#server = this.#certificate ? https.createServer(this.#certificate) : http.createServer();
    this.#server.on('connection', (socket) => this.#connections.add(socket));
    this.#server.on('request', (request, response) => this.#onRequest(request, response));
    this.#server.on('upgrade', (request, socket, head) => this.#onUpgrade(request, socket, head));
  }

  get url(): string {
    return `${this.#certificate ? 'https' : 'http'}://127.0.0.1:${this.port}`;
  }

  /** Makes an app that is started with it use this service. */
  get env(): Record<string, string> {
    const trust = this.#certificate && { NODE_EXTRA_CA_CERTS: this.#certificate.file };
    return { EVU_OVIX: '1', EVU_SERVICE_URL: this.url, EVU_ACCESS_KEY: this.key, ...trust };
  }

  get asks(): DecideFrame[] {
    return this.frames.filter((frame) => frame.t === 'decide');
  }

  async listen(port: number): Promise<void> {
    await once(this.#server.listen(port, '127.0.0.1'), 'listening');
    this.port = (this.#server.address() as AddressInfo).port;
  }

  /** Waits for something to have come. It needs no timer, so it works beside fake ones. */
  async until(look: () => unknown): Promise<void> {
    while (!look()) await once(this.#news, 'news');
  }

  /** An app takes up to 5 s for it. The pong shows that the client has read the ready frame. */
  async connected(): Promise<void> {
    await this.until(() => this.#socketOfDevice.size > 0);
    const [socket] = this.#socketOfDevice.values();
    socket!.ping();
    await once(socket!, 'pong');
  }

  /** To every client, unasked. */
  send(frame: object | string): void {
    const text = typeof frame === 'string' ? frame : JSON.stringify(frame);
    for (const socket of this.#socketOfDevice.values()) socket.send(text);
  }

  close(code: number): void {
    for (const socket of this.#socketOfDevice.values()) socket.close(code);
  }

  /** As if it were killed: nobody is told. */
  async stop(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    for (const connection of this.#connections) connection.destroy();
    await closed;
  }

  #note<T>(list: T[], entry: T) {
    list.push(entry);
    this.#news.emit('news');
  }

  #onRequest(request: http.IncomingMessage, response: http.ServerResponse) {
    const { method, url = '', headers } = request;
    if (this.others && !url.startsWith('/v1/ovix/')) return this.others(request, response);
    const deviceId = headers['x-evu-device-id'];
    this.#note(this.requests, { url, deviceId });
    const issue = (): TicketReply => {
      if (method !== 'POST' || url !== '/v1/ovix/ws-tickets') return { status: 404 };
      if (typeof deviceId !== 'string' || !deviceId) return { status: 400, body: { code: 'VALIDATION_ERROR' } };
      if (headers['x-evu-access-key'] !== this.key) return { status: 401, body: { code: 'UNAUTHORIZED' } };
      const ticket = `${randomUUID()}+/`; // it must be encoded to come back whole
      this.#deviceOfTicket.set(ticket, deviceId);
      return { status: 200, body: { ticket, expiresAt: Date.now() + 30_000 } };
    };
    const reply = this.ticketReplies.shift() ?? issue();
    if (reply === 'hang') return;
    const { status, body = '' } = reply;
    response.writeHead(status, reply.headers).end(typeof body === 'string' ? body : JSON.stringify(body));
  }

  #onUpgrade(request: http.IncomingMessage, connection: Duplex, head: Buffer) {
    connection.on('error', () => {}); // a client may go at any time
    const { pathname, searchParams } = new URL(request.url!, this.url);
    const ticket = searchParams.get('ticket') ?? '';
    const device = this.#deviceOfTicket.get(ticket);
    if (pathname !== '/v1/ovix/ws' || !device) return void connection.end('HTTP/1.1 401 Unauthorized\r\n\r\n');
    this.#deviceOfTicket.delete(ticket);
    this.#note(this.usedTickets, ticket);
    const fault = this.socketFaults.shift();
    if (fault === 'hanging handshake') return;
    this.#upgrader.handleUpgrade(request, connection, head, (socket) => {
      this.#serve(device, socket);
      const limits = { maxQuestions: 10, maxStateBytes: 32_768, maxInFlight: 8 };
      const deadlines = { defaultDeadlineMs: 800, maxDeadlineMs: 5000 };
      const ready = { t: 'ready', models: ['ovix-latest'], ...limits, ...deadlines, ...this.ready };
      if (fault !== 'no ready frame') socket.send(JSON.stringify(ready));
      if (fault === 'deaf') socket.pause();
      this.#news.emit('news');
    });
  }

  #serve(device: string, socket: WebSocket) {
    this.#socketOfDevice.get(device)?.close(4009);
    this.#socketOfDevice.set(device, socket);
    socket.on('error', () => {}); // the close that follows tells it
    socket.on('close', (code, reason) => {
      if (this.#socketOfDevice.get(device) === socket) this.#socketOfDevice.delete(device);
      this.#note(this.closes, { code, reason: String(reason) });
    });
    socket.on('message', (data: Buffer, isBinary) => {
      if (isBinary) return socket.close(1003);
      let frame: ClientFrame;
      try {
        frame = JSON.parse(data.toString()); // kept as it came
        ClientFrame.parse(frame);
      } catch {
        return socket.close(4000);
      }
      this.#note(this.frames, frame);
      if (frame.t === 'ping') socket.send('{"t":"pong"}');
      if (frame.t === 'decide') this.#answer(socket, frame);
    });
  }

  #answer(socket: WebSocket, frame: DecideFrame) {
    const { id, questions } = frame;
    const reply = typeof this.reply === 'function' ? this.reply(frame) : this.reply;
    if (reply === 'silence') return;
    if ('close' in reply) return socket.close(reply.close);
    if ('raw' in reply) return socket.send(reply.raw);
    if ('error' in reply) return socket.send(JSON.stringify({ t: 'error', id, code: reply.error, message: 'No.' }));
    const answers = Object.fromEntries(
      Object.entries(reply.answers).filter(([name]) => Object.hasOwn(questions, name)),
    );
    const usage = { input_tokens: 120, output_tokens: 8 };
    const send = () =>
      socket.send(JSON.stringify({ t: 'answer', id, model: 'ovix-1.0', answers, usage, upstreamMs: 3 }));
    if (reply.delayMs) setTimeout(send, reply.delayMs).unref();
    else send();
  }
}

export const startDecisionService = async ({
  port = 0,
  tls,
}: DecisionServiceOptions = {}): Promise<DecisionService> => {
  const service = new DecisionService(tls);
  await service.listen(port);
  return service;
};
