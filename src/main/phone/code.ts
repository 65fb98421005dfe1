/** The six digits beside the QR code. The relay checks them; the desktop only shows them. */
import { createHmac } from 'node:crypto';

const PAIRING_CODE_PERIOD_MS = 60_000;
const PAIRING_CODE_DIGITS = 6;

/** RFC 4226. */
const hotp = (secret: Uint8Array, counter: number): string => {
  const message = Buffer.alloc(8);
  message.writeBigUInt64BE(BigInt(counter));
  const digest = createHmac('sha1', secret).update(message).digest();
  const number = digest.readUInt32BE(digest.at(-1)! & 0x0f) & 0x7f_ff_ff_ff;
  return String(number % 10 ** PAIRING_CODE_DIGITS).padStart(PAIRING_CODE_DIGITS, '0');
};

/** `now` and `rotatesAt` are times of the relay's clock. */
export const pairingCodeAt = (seed: Uint8Array, now: number): { code: string; rotatesAt: number } => {
  const counter = Math.max(0, Math.floor(now / PAIRING_CODE_PERIOD_MS));
  return { code: hotp(seed, counter), rotatesAt: (counter + 1) * PAIRING_CODE_PERIOD_MS };
};
