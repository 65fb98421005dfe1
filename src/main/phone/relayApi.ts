import { cutText } from '@halvek/shared/values';
import type { z } from 'zod';
import { parseObject } from '../common/jsonFields.ts';
import { RemoteError } from './remoteError.ts';
import type { RemoteVault } from './vault.ts';
import { RemoteApiBaseUrl } from './wire/fields.ts';
import {
  RemoteApiError,
  RemoteCreatePairingResponse,
  RemoteRegisterDesktopResponse,
  RemoteWsTicketResponse,
} from './wire/frames.ts';
import { REMOTE_LIMITS } from './wire/limits.ts';

export interface RelayOptions {
  /** null: none is set up. */
  baseUrl: () => string | null;
  credentials: () => { key: string; deviceId: string };
  /** A packaged build sends the access key over plain HTTP to this machine only. */
  packaged: boolean;
  desktop: { deviceName: string; appVersion: string; desktopPublicKey: string };
  vault: RemoteVault;
  /** The relay has another identity for us now, and with the old one our phones have gone. */
  onPhonesDropped: () => void;
}

const REQUEST_TIMEOUT_MS = 15_000;
/** Real answers have a few hundred. */
const MAX_ANSWER_BYTES = 65_536;
const TOKEN_REJECTIONS = ['UNAUTHORIZED', 'REMOTE_TOKEN_INVALID', 'REMOTE_TOKEN_EXPIRED'];

export const NOT_CONFIGURED = 'REMOTE_NOT_CONFIGURED';

/** null for one that is no JSON object, breaks off, or does not end. */
const readAnswer = async (response: Response) => {
  const chunks: Uint8Array[] = [];
  let size = 0;
  try {
    for await (const chunk of response.body ?? []) {
      if ((size += chunk.length) > MAX_ANSWER_BYTES) return null;
      chunks.push(chunk);
    }
  } catch {
    return null;
  }
  return parseObject(Buffer.concat(chunks).toString());
};

const parseAnswer = <T>(path: string, schema: z.ZodType<T>, answer: unknown): T => {
  const { data, success } = schema.safeParse(answer);
  if (!success) throw new RemoteError('BAD_RESPONSE', `Unexpected response from ${path}.`);
  return data;
};

/** The relay's HTTP routes. The desktop registers by itself whenever it has no token that the relay accepts. */
export class RelayApi {
  readonly #options: RelayOptions;
  /** Each registration makes the token of the one before worthless, so there is one at a time. */
  #registering: Promise<string> | undefined;

  constructor(options: RelayOptions) {
    this.#options = options;
  }

  /** The relay's address. Fails when there is none, or no key to register with: trying again would not help. */
  requireConfigured(): string {
    const { packaged, credentials } = this.#options;
    const url = this.#url();
    if (!url) throw new RemoteError(NOT_CONFIGURED, 'No relay is set up: give its address in EVU_REMOTE_API_URL.');
    if (packaged && !/^(?:https:|http:\/\/(?:localhost|127\.0\.0\.1)(?:[:/]|$))/.test(url)) {
      throw new RemoteError(NOT_CONFIGURED, 'The address of a relay on another machine must begin with https.');
    }
    if (!this.#tokenFor(url) && !credentials().key) {
      throw new RemoteError(NOT_CONFIGURED, 'The relay needs an access key: give it in EVU_ACCESS_KEY.');
    }
    return url;
  }

  /** For one connection. `refused` is for a socket that the relay then closes as unauthorised. */
  async issueTicket(): Promise<{ ticket: string; refused: () => void }> {
    const path = '/v1/remote/ws-tickets';
    const { answer, token } = await this.#request('POST', path);
    return { ticket: parseAnswer(path, RemoteWsTicketResponse, answer).ticket, refused: () => this.#forget(token) };
  }

  async createPairing() {
    const path = '/v1/remote/pairings';
    return parseAnswer(path, RemoteCreatePairingResponse, (await this.#request('POST', path)).answer);
  }

  async deletePairing(pairingId: string): Promise<void> {
    await this.#request('DELETE', `/v1/remote/pairings/${encodeURIComponent(pairingId)}`);
  }

  async deleteDevice(mobileDeviceId: string): Promise<void> {
    const path = `/v1/remote/desktops/me/devices/${encodeURIComponent(mobileDeviceId)}`;
    await this.#request('DELETE', path).catch((error: RemoteError) => {
      if (error.code !== 'REMOTE_DEVICE_NOT_FOUND') throw error;
    });
  }

  #url(): string | undefined {
    return RemoteApiBaseUrl.safeParse(this.#options.baseUrl()).data;
  }

  /** Whether the relay at this address knows us; by default the one that is set up now. */
  isRegistered(url = this.#url()): boolean {
    const { registeredFor } = this.#options.vault.record;
    return registeredFor?.serverUrl === url && registeredFor?.deviceId === this.#options.credentials().deviceId;
  }

  #tokenFor(url: string): string | null {
    return this.isRegistered(url) ? this.#options.vault.record.desktopToken : null;
  }

  /** Only this one: a request beside ours may have fetched a good one meanwhile. */
  #forget(token: string): void {
    const { record } = this.#options.vault;
    if (record.desktopToken === token) record.desktopToken = null;
  }

  async #request(method: string, path: string, mayRetry = true): Promise<{ answer: unknown; token: string }> {
    const url = this.requireConfigured();
    const token =
      this.#tokenFor(url) ??
      (await (this.#registering ??= this.#register(url).finally(() => (this.#registering = undefined))));
    try {
      return { token, answer: await this.#fetch(url, method, path, { authorization: `Bearer ${token}` }) };
    } catch (error) {
      if (!TOKEN_REJECTIONS.includes((error as RemoteError).code)) throw error;
      this.#forget(token);
      if (!mayRetry) throw error;
      return this.#request(method, path, false);
    }
  }

  async #register(serverUrl: string): Promise<string> {
    const { credentials, desktop, vault, onPhonesDropped } = this.#options;
    const { key: accessKey, deviceId } = credentials();
    const path = '/v1/remote/desktops/register';
    const body = JSON.stringify({
      accessKey,
      deviceId,
      ...desktop,
      appVersion: cutText(desktop.appVersion, REMOTE_LIMITS.appVersionMaxChars),
      platform: ['darwin', 'win32'].includes(process.platform) ? process.platform : 'linux',
    });
    const answer = await this.#fetch(serverUrl, 'POST', path, { 'content-type': 'application/json' }, body);
    const { desktopId, desktopToken, keyChanged } = parseAnswer(path, RemoteRegisterDesktopResponse, answer);
    const isAnother = keyChanged || (vault.record.desktopId ?? desktopId) !== desktopId;
    Object.assign(vault.record, { desktopId, desktopToken, registeredFor: { deviceId, serverUrl } });
    if (isAnother) onPhonesDropped();
    await vault.save();
    return desktopToken;
  }

  async #fetch(url: string, method: string, path: string, headers: object, body?: string): Promise<unknown> {
    const response = await fetch(url + path, {
      method,
      headers: { accept: 'application/json', ...headers },
      body: body ?? null,
      signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS),
    }).catch((cause: unknown) => {
      throw new RemoteError('SERVER_UNREACHABLE', `Remote server unreachable (${url}).`, { cause });
    });
    const answer = await readAnswer(response);
    if (response.ok) return answer;
    const { data: refusal } = RemoteApiError.safeParse(answer);
    if (refusal) throw new RemoteError(refusal.code, refusal.message);
    const { status } = response;
    throw new RemoteError(status === 401 ? 'UNAUTHORIZED' : 'SERVER_ERROR', `Remote server answered HTTP ${status}.`);
  }
}
