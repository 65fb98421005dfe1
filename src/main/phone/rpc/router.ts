import { cutText } from '@halvek/shared/values';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import { RemoteError } from '../remoteError.ts';
import { type Box, equalBytes } from '../wire/box.ts';
import { MAX_ERROR_CHARS, openRemoteEnvelope, type RemoteReqBody } from '../wire/envelope.ts';
import { REMOTE_LIMITS } from '../wire/limits.ts';
import { type Params, REMOTE_RPC_METHODS, type Result, validateRemoteRpcRequest } from '../wire/methods.ts';
import { RemoteReplayGuard } from '../wire/replayGuard.ts';
import { type MethodHandlers, methodHandlers, type PhoneServices } from './methods.ts';
import type { RemotePeerSession } from './session.ts';

/** Whoever keeps the list of phones. */
export interface Trust {
  /** The phone has shown its nonce, for the first time or again. */
  onHello(phone: RemotePeerSession, hello: Params<'hello'>): void;
  /** A pending phone has shown another. */
  onTrustRejected(phone: RemotePeerSession): void;
  /** Settles when the state of its guard is on the disk. */
  persistReplay(phone: RemotePeerSession): Promise<void>;
}

const CODES_BY_STATUS: Record<number, string> = {
  400: 'INVALID_PARAMS',
  404: 'NOT_FOUND',
  409: 'CONFLICT',
  413: 'PAYLOAD_TOO_LARGE',
};

/** What we did not expect is for the log, not for the phone. */
const toRpcError = (method: string, error: unknown) => {
  if (error instanceof RemoteError) return error;
  if (error instanceof SaasBridgeError)
    return new RemoteError(CODES_BY_STATUS[error.status] ?? 'INTERNAL', error.message);
  console.error(`[remote] ${method} failed: ${(error as Error).message}`);
  return internal();
};
const internal = () => new RemoteError('INTERNAL', 'Internal error.');

const refuse = (phone: RemotePeerSession, id: string, { code, message }: RemoteError) =>
  void phone.send({ k: 'res', id, ok: false, error: { code, message: cutText(message, MAX_ERROR_CHARS) } });

/** Opens a phone's boxes, lets each request through once, checks what it may do, and answers. */
export class RemoteRpcRouter {
  readonly #services: PhoneServices;
  readonly #desktop: Result<'hello'>;
  readonly #trust: Trust;
  readonly #handlers: MethodHandlers;

  constructor(services: PhoneServices, desktop: Result<'hello'>, trust: Trust) {
    this.#services = services;
    this.#desktop = desktop;
    this.#trust = trust;
    this.#handlers = methodHandlers(services);
  }

  /** A handler begins before the next box is opened, so chunks take effect in order. Then they run side by side. */
  handleRelay(phone: RemotePeerSession, box: Box): void {
    phone.admitting = phone.admitting
      .then(async () => {
        const request = await this.#admit(phone, box);
        if (request && phone.isLive) void this.#dispatch(phone, request);
      })
      .catch((error: unknown) => console.error(`[remote] envelope from ${phone.id} failed:`, error));
  }

  async #admit(phone: RemotePeerSession, box: Box): Promise<RemoteReqBody | null> {
    if (!phone.isLive) return null;
    const before = phone.guard.serialize();
    const body = openRemoteEnvelope(phone.sharedKey, box, phone.guard);
    if (typeof body === 'string') {
      console.warn(`[remote] envelope from ${phone.id} rejected: ${body}`);
      return null;
    }
    phone.online = true;
    if (body.k !== 'req') return null;
    try {
      // Else the relay could have it run again after a crash.
      if (!phone.pending) await this.#trust.persistReplay(phone);
      return body;
    } catch (error) {
      console.error(
        `[remote] replay state not persisted for ${phone.id}, request refused: ${(error as Error).message}`,
      );
      phone.guard = RemoteReplayGuard.restore(before);
      refuse(phone, body.id, internal());
      return null;
    }
  }

  async #dispatch(phone: RemotePeerSession, { id, m: name, p }: RemoteReqBody): Promise<void> {
    try {
      if (phone.pending && name !== 'hello') throw new RemoteError('NOT_TRUSTED', 'Send hello first.');
      const { method, params } = validateRemoteRpcRequest(name, p);
      if (method === 'hello') return this.#hello(phone, id, params);
      const data = await this.#run(phone, method, params);
      if (!phone.send({ k: 'res', id, ok: true, data }))
        throw new RemoteError('PAYLOAD_TOO_LARGE', 'Result too large.');
    } catch (error) {
      refuse(phone, id, toRpcError(name, error));
    }
  }

  #hello(phone: RemotePeerSession, id: string, hello: Params<'hello'>): void {
    if (equalBytes(phone.qn, Buffer.from(hello.qn, 'base64url'))) {
      this.#trust.onHello(phone, hello);
      phone.send({ k: 'res', id, ok: true, data: this.#desktop });
    } else {
      refuse(phone, id, new RemoteError('NOT_TRUSTED', 'Pairing proof rejected.'));
      if (phone.pending) this.#trust.onTrustRejected(phone);
    }
  }

  async #run(phone: RemotePeerSession, method: keyof MethodHandlers, params: unknown): Promise<unknown> {
    if (method.startsWith('pane.') && !this.#services.state.getSettings().remoteAllowPaneControl) {
      throw new RemoteError('FORBIDDEN', 'Pane control from the phone is disabled on the desktop.');
    }
    if (phone.inFlight >= REMOTE_LIMITS.rpcMaxInFlightPerDevice) {
      throw new RemoteError('BUSY', 'Too many requests in flight.');
    }
    phone.inFlight++;
    try {
      const result = await this.#services.state.durably(() => this.#handlers[method](params as never, phone));
      const { data, error } = REMOTE_RPC_METHODS[method].result.safeParse(result);
      if (error) throw new Error(`it produced an invalid result: ${error.issues[0]!.message}`);
      return data;
    } finally {
      phone.inFlight--;
    }
  }
}
