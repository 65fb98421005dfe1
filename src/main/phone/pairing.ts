import { randomBytes } from 'node:crypto';
import type { RemoteLastEvent, RemotePairingView } from '@halvek/shared/ipc/remote';
import { renderSVG } from 'uqr';
import { pairingCodeAt } from './code.ts';
import type { RelayApi } from './relayApi.ts';
import { RemoteError } from './remoteError.ts';
import { base64urlEncode, type DesktopKeys } from './wire/box.ts';
import { REMOTE_QR_NONCE_BYTES } from './wire/fields.ts';
import { encodeRemotePairingUri } from './wire/frames.ts';

interface PairingOptions {
  api: RelayApi;
  keys: DesktopKeys;
  deviceName: string;
  /** Views also hold the QR code's text, for tests from outside. */
  e2e: boolean;
  onChanged: (event?: RemoteLastEvent) => void;
}

/** What a phone that claims a pairing has to show, and until when it may claim and show it. */
interface PendingProof {
  qn: Buffer;
  expiresAt: number;
  helloDeadline: number;
}

interface OpenPairing {
  pairingId: string;
  seed: Buffer;
  /** The relay's clock minus ours. */
  clockOffsetMs: number;
  expiresAt: number;
  uri: string;
  qrSvg: string;
}

/** A pairing with more time left is shown again. */
const PAIRING_REUSE_MARGIN_MS = 15_000;
const PAIRING_SESSIONS_PER_WINDOW = 3;
const PAIRING_RATE_WINDOW_MS = 600_000;
const HELLO_DEADLINE_AFTER_PAIRING_MS = 900_000;
/** After the code's minute, so that the push holds the next one. */
const ROTATION_LAG_MS = 50;

/** The QR code that the dialog shows, and the proofs that those who have scanned one still owe. */
export class Pairings {
  readonly #options: PairingOptions;
  readonly #proofs = new Map<string, PendingProof>();
  #open: OpenPairing | null = null;
  /** The pairing that the open dialog waits for: a cancelled creation is no longer it. */
  #creating: Promise<RemotePairingView> | undefined;
  #starts: number[] = [];
  #timer: NodeJS.Timeout | undefined;

  constructor(options: PairingOptions) {
    this.#options = options;
  }

  async start(): Promise<RemotePairingView> {
    if (this.#open && this.#open.expiresAt - Date.now() > PAIRING_REUSE_MARGIN_MS) return this.view()!;
    if (this.#creating) return this.#creating;
    this.#assertPairingRate();
    const creating: Promise<RemotePairingView> = this.#create(() => this.#creating === creating).finally(() => {
      if (this.#creating === creating) this.#creating = undefined;
    });
    return (this.#creating = creating);
  }

  /** A claim that still comes can never be trusted; a phone that has claimed already may still say hello. */
  async cancel(): Promise<void> {
    const pairingId = this.#open?.pairingId;
    this.#creating = undefined;
    this.close();
    if (!pairingId) return;
    this.#proofs.delete(pairingId);
    await this.#delete(pairingId);
  }

  view(): RemotePairingView | null {
    if (!this.#open) return null;
    const { seed, clockOffsetMs, expiresAt, qrSvg, uri } = this.#open;
    const { deviceName, keys, e2e } = this.#options;
    const { code, rotatesAt } = pairingCodeAt(seed, Date.now() + clockOffsetMs);
    return {
      qrSvg,
      code,
      codeRotatesAt: rotatesAt - clockOffsetMs,
      pairingExpiresAt: expiresAt,
      deviceName,
      fingerprint: keys.fingerprint,
      ...(e2e && { qrPayload: uri }),
    };
  }

  validProof(pairingId: string): PendingProof | undefined {
    for (const [id, { expiresAt }] of this.#proofs) if (Date.now() > expiresAt) this.#proofs.delete(id);
    return this.#proofs.get(pairingId);
  }

  /** Takes the code off the screen: whichever it is, or only this one. The relay is not told. */
  close(pairingId = this.#open?.pairingId): void {
    if (pairingId !== this.#open?.pairingId) return;
    clearTimeout(this.#timer);
    this.#open = null;
  }

  forgetProof(pairingId: string): void {
    this.#proofs.delete(pairingId);
  }

  forgetAll(): void {
    this.close();
    this.#proofs.clear();
  }

  stop(): void {
    this.#creating = undefined;
    this.forgetAll();
  }

  #assertPairingRate(): void {
    const now = Date.now();
    this.#starts = this.#starts.filter((at) => now - at < PAIRING_RATE_WINDOW_MS);
    if (this.#starts.length < PAIRING_SESSIONS_PER_WINDOW) return;
    const seconds = Math.ceil((this.#starts[0]! + PAIRING_RATE_WINDOW_MS - now) / 1000);
    throw new RemoteError('PAIRING_RATE_LIMITED', `Too many pairing sessions: try again in ${seconds} s.`);
  }

  async #create(isWanted: () => boolean): Promise<RemotePairingView> {
    const { api, keys, onChanged } = this.#options;
    const { pairingId, pairingSecret, codeSeed, expiresAt: end, serverTime } = await api.createPairing();
    if (!isWanted()) {
      await this.#delete(pairingId);
      throw new RemoteError('PAIRING_CANCELLED', 'Pairing was cancelled.');
    }
    const now = Date.now();
    const helloDeadline = now + HELLO_DEADLINE_AFTER_PAIRING_MS;
    const expiresAt = Math.min(helloDeadline, now + Math.max(0, end - serverTime));
    const qn = randomBytes(REMOTE_QR_NONCE_BYTES);
    const uri = encodeRemotePairingUri({
      v: 1,
      api: api.requireConfigured(),
      pid: pairingId,
      ps: pairingSecret,
      dpk: keys.publicKey,
      qn: base64urlEncode(qn),
    });
    const qrSvg = renderSVG(uri, { ecc: 'M', border: 1 });
    const seed = Buffer.from(codeSeed, 'base64url');

    this.close();
    this.#open = { pairingId, seed, clockOffsetMs: serverTime - now, expiresAt, uri, qrSvg };
    this.#proofs.set(pairingId, { qn, expiresAt, helloDeadline });
    this.#starts.push(now);
    this.#awaitNextChange(this.#open);
    onChanged();
    return this.view()!;
  }

  /** The next code, or the end, which is never put off. */
  #awaitNextChange(open: OpenPairing): void {
    const at = Math.min(open.expiresAt, this.view()!.codeRotatesAt + ROTATION_LAG_MS);
    this.#timer = setTimeout(() => {
      const hasExpired = Date.now() >= open.expiresAt;
      if (hasExpired) this.close();
      else this.#awaitNextChange(open);
      this.#options.onChanged(hasExpired ? { type: 'expired' } : undefined);
    }, at - Date.now());
  }

  #delete(pairingId: string): Promise<void> {
    return this.#options.api
      .deletePairing(pairingId)
      .catch((error: Error) => console.warn(`[remote] cancel pairing: ${error.message}`)); // it ends by itself there
  }
}
