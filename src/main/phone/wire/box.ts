/** Keys, sealed boxes and their texts. The relay passes boxes on and can open none. */
import {
  createHash,
  createPrivateKey,
  createPublicKey,
  diffieHellman,
  randomBytes,
  timingSafeEqual,
} from 'node:crypto';
import nacl from 'tweetnacl';

export const REMOTE_KEY_BYTES = 32;
export const REMOTE_NONCE_BYTES = 24;

/** A nonce, and the authenticator followed by the ciphertext. */
export interface Box {
  n: string;
  c: string;
}

export const base64urlEncode = (bytes: Uint8Array): string => Buffer.from(bytes).toString('base64url');

/** `Buffer` skips what it does not understand. Here bytes have exactly one text, and any other gives null. */
export const base64urlDecode = (text: string, length?: number): Buffer | null => {
  const bytes = Buffer.from(text, 'base64url');
  return bytes.toString('base64url') === text && bytes.length === (length ?? bytes.length) ? bytes : null;
};

export const equalBytes = (a: Uint8Array, b: Uint8Array): boolean =>
  a.length > 0 && a.length === b.length && timingSafeEqual(a, b);

const BASE32_ALPHABET = 'ABCDEFGHIJKLMNOPQRSTUVWXYZ234567';

/** What both devices show, and the person compares: 80 bits of the key's digest, as "K7QM-2XBD-ZL4A-P6TR". */
export const remoteKeyFingerprint = (publicKey: Uint8Array): string => {
  const digest = createHash('sha512').update(publicKey).digest('hex');
  const digits = BigInt(`0x${digest.slice(0, 20)}`)
    .toString(32)
    .padStart(16, '0');
  return digits.replace(/./g, (digit) => BASE32_ALPHABET[Number.parseInt(digit, 32)]!).replace(/.{4}(?!$)/g, '$&-');
};

/** The desktop's X25519 key pair. */
export class DesktopKeys {
  readonly publicKey: string;
  readonly fingerprint: string;
  readonly #secretKey: Uint8Array;
  readonly #privateKey;

  constructor(secretKey: Uint8Array) {
    const { publicKey } = nacl.box.keyPair.fromSecretKey(secretKey);
    this.publicKey = base64urlEncode(publicKey);
    this.fingerprint = remoteKeyFingerprint(publicKey);
    this.#secretKey = secretKey;
    this.#privateKey = createPrivateKey({
      format: 'jwk',
      key: { kty: 'OKP', crv: 'X25519', x: this.publicKey, d: base64urlEncode(secretKey) },
    });
  }

  /**
   * Names a peer by a hash of the secret that we share with it: several texts are the same key, such as one with its
   * top bit set. null for no key, and for a low-order one, whose secret all the world knows and which NaCl would accept.
   */
  keyHash(peerKey: string): string | null {
    if (!base64urlDecode(peerKey, REMOTE_KEY_BYTES)) return null;
    try {
      const publicKey = createPublicKey({ format: 'jwk', key: { kty: 'OKP', crv: 'X25519', x: peerKey } });
      const secret = diffieHellman({ privateKey: this.#privateKey, publicKey });
      return secret.some(Boolean) ? createHash('sha256').update(secret).digest('hex') : null;
    } catch {
      return null; // OpenSSL itself refuses a secret of zeros
    }
  }

  deriveSharedKey(peerKey: string): Uint8Array {
    if (!this.keyHash(peerKey)) throw new Error('remote crypto: invalid or low-order public key rejected');
    return nacl.box.before(Buffer.from(peerKey, 'base64url'), this.#secretKey);
  }
}

export const seal = (sharedKey: Uint8Array, plaintext: Uint8Array): Box => {
  const nonce = randomBytes(REMOTE_NONCE_BYTES);
  return { n: base64urlEncode(nonce), c: base64urlEncode(nacl.box.after(plaintext, nonce, sharedKey)) };
};

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/** The JSON value inside; undefined for a box that is not ours, or holds something else. */
export const open = (sharedKey: Uint8Array, { n, c }: Box): unknown => {
  const nonce = base64urlDecode(n, REMOTE_NONCE_BYTES);
  const sealed = base64urlDecode(c);
  const plaintext = nonce && sealed && nacl.box.open.after(sealed, nonce, sharedKey);
  try {
    return plaintext ? JSON.parse(utf8.decode(plaintext)) : undefined;
  } catch {
    return undefined;
  }
};
