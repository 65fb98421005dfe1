/**
 * A relay between desktops and phones, on loopback. It is strict, keeps every byte that it sees, and on request it
 * fails or lies. It shares no code with the app, so that a mistake cannot cancel out.
 */
import { createHmac, randomBytes, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text as textOf } from 'node:stream/consumers';
import { type WebSocket, WebSocketServer } from 'ws';
import { z } from 'zod';
import { ACCESS_KEY } from '../accessKey.ts';

const key = z.string().regex(/^[\w-]{43}$/);
const Registration = z.strictObject({
  accessKey: z.string(),
  deviceId: z.string().min(1).max(200),
  deviceName: z.string().min(1).max(100),
  platform: z.enum(['linux', 'darwin', 'win32']),
  appVersion: z.string().min(1).max(64),
  desktopPublicKey: key,
});
const Claim = z.strictObject({
  pairingId: z.uuid(),
  pairingSecret: key,
  code: z.string().regex(/^\d{6}$/),
  phonePublicKey: key,
  deviceName: z.string().min(1).max(100),
  platform: z.enum(['android', 'ios']),
});
const ClientFrame = z.union([
  z.strictObject({ t: z.literal('ping') }),
  z.strictObject({
    t: z.literal('relay'),
    to: z.uuid(),
    n: z.string().length(32),
    c: z.string().min(22).max(1_024_022),
  }),
]);

const newToken = () => randomBytes(32).toString('base64url');

const refusal = (statusCode: number, code: string) => Object.assign(new Error(code), { statusCode, code });

const codeOf = (seed: string, minute: number) => {
  const counter = Buffer.from(minute.toString(16).padStart(16, '0'), 'hex');
  const mac = createHmac('sha1', Buffer.from(seed, 'base64url')).update(counter).digest('hex');
  const at = Number.parseInt(mac.slice(-1), 16) * 2;
  return String(Number.parseInt(mac.slice(at, at + 8), 16) % 2 ** 31)
    .padStart(6, '0')
    .slice(-6);
};

type Phone = Omit<z.infer<typeof Claim>, 'pairingSecret' | 'code'> & { token: string };

/** It serves one desktop. */
export class Relay {
  url = '';
  desktopId = randomUUID();
  readonly phones = new Map<string, Phone>();
  readonly pairings = new Map<string, { pairingSecret: string; codeSeed: string; expiresAt: number }>();
  /** Every body and frame that has come or gone. */
  readonly seen: string[] = [];
  /** Such as "POST /v1/remote/pairings". */
  readonly requests: string[] = [];
  /** The boxes that were passed on. */
  readonly boxes: { t: 'relay'; from: string; n: string; c: string }[] = [];
  /** The code with which each socket of the desktop has ended. */
  readonly closes: number[] = [];
  clockAheadMs = 0;
  /** Requests to this path wait for the promise. */
  holds: Record<string, Promise<unknown>> = {};
  /** The number of handshakes that it will not answer. */
  silentHandshakes = 0;
  answersPings = true;
  /** What the desktop gets in place of each frame: nothing, the same twice, or something else. */
  tamper: (frame: any) => object[] = (frame) => [frame];
  #desktop: { publicKey: string; token: string } | undefined;
  readonly #tickets = new Map<string, string>();
  readonly #sockets = new Map<string, WebSocket>();
  readonly #connections = new Set<{ destroy(): void }>();
  readonly #upgrader = new WebSocketServer({ noServer: true, maxPayload: 2 ** 20 });
  readonly #server = createServer((request, response) => {
    void this.#answer(request)
      .catch(({ statusCode = 400, code = 'VALIDATION_ERROR', message }) => {
        response.statusCode = statusCode;
        return { statusCode, code, message };
      })
      .then((body) => response.end(this.#keep(JSON.stringify(body))));
  });

  constructor() {
    this.#server.on('connection', (socket) => {
      this.#connections.add(socket.on('close', () => this.#connections.delete(socket)));
    });
    this.#server.on('upgrade', (request, socket, head) => {
      socket.on('error', () => {});
      this.requests.push('UPGRADE');
      if (this.silentHandshakes > 0) {
        this.silentHandshakes--;
        return;
      }
      const ticket = /^\/v1\/remote\/ws\?ticket=(.*)$/.exec(request.url!)?.[1] ?? '';
      const id = this.#tickets.get(ticket);
      this.#tickets.delete(ticket);
      this.#upgrader.handleUpgrade(request, socket, head, (ws) => (id ? this.#serve(id, ws) : ws.close(4001)));
    });
  }

  /** After `kill`, at the same address and with all that it knew. */
  async start(): Promise<this> {
    await once(this.#server.listen(Number(URL.parse(this.url)?.port ?? 0), '127.0.0.1'), 'listening');
    this.url = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    return this;
  }

  async kill(): Promise<void> {
    const closed = new Promise((resolve) => this.#server.close(resolve));
    for (const connection of this.#connections) connection.destroy();
    await closed;
  }

  get hasDesktop(): boolean {
    return this.#sockets.has(this.desktopId);
  }

  expireToken(): void {
    this.#desktop!.token = newToken();
  }

  closeDesktop(code: number): void {
    this.#sockets.get(this.desktopId)!.close(code);
  }

  /** Sends the desktop anything at all. */
  forge(frame: object | string | Buffer): void {
    const isRaw = typeof frame === 'string' || Buffer.isBuffer(frame);
    this.#sockets.get(this.desktopId)!.send(isRaw ? frame : JSON.stringify(frame));
  }

  #now(): number {
    return Date.now() + this.clockAheadMs;
  }

  #keep(text: string): string {
    this.seen.push(text);
    return text;
  }

  #send(id: string, frame: object): void {
    for (const sent of id === this.desktopId ? this.tamper(frame) : [frame]) {
      this.#sockets.get(id)?.send(this.#keep(JSON.stringify(sent)));
    }
  }

  async #answer(request: IncomingMessage): Promise<object> {
    const route = `${request.method} ${request.url}`;
    const text = this.#keep(await textOf(request));
    this.requests.push(route);
    await this.holds[request.url!];
    const body = () => (request.headers['content-type'] === 'application/json' ? JSON.parse(text) : null);
    if (route === 'POST /v1/remote/desktops/register') return this.#register(Registration.parse(body()));
    if (route === 'POST /v1/remote/pairings/claim') return this.#claim(Claim.parse(body()));

    const token = request.headers.authorization?.replace(/^Bearer /, '');
    const phoneId = [...this.phones].find(([, phone]) => phone.token === token)?.[0];
    const isDesktop = token !== undefined && token === this.#desktop?.token;
    if (!isDesktop && !phoneId) throw refusal(401, 'REMOTE_TOKEN_EXPIRED');
    if (text) throw refusal(400, 'VALIDATION_ERROR');
    const inMinutes = (minutes: number) => new Date(this.#now() + minutes * 60_000).toISOString();

    if (route === 'POST /v1/remote/ws-tickets') {
      const ticket = newToken();
      this.#tickets.set(ticket, phoneId ?? this.desktopId);
      return { ticket, expiresAt: inMinutes(1) };
    }
    if (!isDesktop) throw refusal(401, 'UNAUTHORIZED');
    if (route === 'POST /v1/remote/pairings') {
      const [pairingId, secrets] = [randomUUID(), { pairingSecret: newToken(), codeSeed: newToken() }];
      this.pairings.set(pairingId, { ...secrets, expiresAt: this.#now() + 300_000 });
      const times = { expiresAt: inMinutes(5), serverTime: inMinutes(0) };
      return { pairingId, ...secrets, codeDigits: 6, codePeriodSeconds: 60, ...times };
    }
    const [, kind, id = ''] = /^DELETE \/v1\/remote\/(pairings|desktops\/me\/devices)\/(.+)$/.exec(route) ?? [];
    if (!kind) throw refusal(404, 'NOT_FOUND');
    if (kind === 'pairings' && !this.pairings.delete(id)) throw refusal(404, 'PAIRING_NOT_FOUND');
    if (kind !== 'pairings') this.revoke(id, 'revoked_by_desktop');
    return {};
  }

  revoke(id: string, reason: string): void {
    if (!this.phones.delete(id)) throw refusal(404, 'REMOTE_DEVICE_NOT_FOUND');
    this.#send(id, { t: 'revoked', reason });
    this.#sockets.get(id)?.close(4003);
    this.#send(this.desktopId, { t: 'device_revoked', mobileDeviceId: id, reason });
  }

  #register({ accessKey, desktopPublicKey: publicKey }: z.infer<typeof Registration>): object {
    if (accessKey !== ACCESS_KEY) throw refusal(401, 'UNAUTHORIZED');
    const keyChanged = (this.#desktop?.publicKey ?? publicKey) !== publicKey;
    if (keyChanged) for (const id of this.phones.keys()) this.revoke(id, 'desktop_key_changed');
    this.#desktop = { publicKey, token: newToken() };
    return { desktopId: this.desktopId, desktopToken: this.#desktop.token, keyChanged };
  }

  #claim({ pairingSecret, code, ...phone }: z.infer<typeof Claim>): object {
    const pairing = this.pairings.get(phone.pairingId);
    if (pairing?.pairingSecret !== pairingSecret) throw refusal(404, 'PAIRING_NOT_FOUND');
    if (this.#now() > pairing.expiresAt) throw refusal(410, 'PAIRING_EXPIRED');
    const minute = Math.floor(this.#now() / 60_000); // the one before still counts: people type slowly
    if (![minute, minute - 1].some((at) => codeOf(pairing.codeSeed, at) === code)) {
      throw refusal(400, 'PAIRING_CODE_INVALID');
    }
    this.pairings.delete(phone.pairingId);
    const [mobileDeviceId, token] = [randomUUID(), newToken()];
    this.phones.set(mobileDeviceId, { ...phone, token });
    this.#send(this.desktopId, { t: 'paired', mobileDeviceId, ...phone });
    return { accessToken: token, mobileDeviceId, desktop: { desktopId: this.desktopId } };
  }

  #serve(id: string, socket: WebSocket): void {
    const isDesktop = id === this.desktopId;
    const peerIds = () => (isDesktop ? [...this.phones.keys()] : [this.desktopId]);
    const announce = (online: boolean) =>
      peerIds().forEach((to) => this.#send(to, { t: 'presence', peerId: id, online }));
    this.#sockets.get(id)?.close(4009);
    this.#sockets.set(id, socket);
    const peers = peerIds().map((peerId) => {
      const { token: _, ...peer } = this.phones.get(peerId) ?? { token: '', deviceName: 'Desktop' };
      return { id: peerId, online: this.#sockets.has(peerId), ...peer };
    });
    this.#send(id, { t: 'ready', role: isDesktop ? 'desktop' : 'mobile', selfId: id, peers });
    announce(true);

    socket.on('error', () => {});
    socket.on('close', (code) => {
      if (isDesktop) this.closes.push(code);
      if (this.#sockets.get(id) !== socket) return;
      this.#sockets.delete(id);
      announce(false);
    });
    socket.on('message', (data: Buffer, isBinary) => {
      if (isBinary) return socket.close(1003);
      const fail = (code: string) => this.#send(id, { t: 'error', code, message: code });
      const { data: frame } = ClientFrame.safeParse(JSON.parse(this.#keep(data.toString())));
      if (!frame) return fail('BAD_FRAME');
      if (frame.t === 'ping') return this.answersPings ? this.#send(id, { t: 'pong' }) : undefined;
      if (!peerIds().includes(frame.to)) return fail('FORBIDDEN_PEER');
      if (!this.#sockets.has(frame.to)) return fail('PEER_OFFLINE');
      this.boxes.push({ t: 'relay', from: id, n: frame.n, c: frame.c });
      this.#send(frame.to, this.boxes.at(-1)!);
    });
  }
}
