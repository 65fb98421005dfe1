import { z } from 'zod';
import { base64urlDecode, REMOTE_KEY_BYTES, REMOTE_NONCE_BYTES } from './box.ts';
import { REMOTE_LIMITS } from './limits.ts';

export const REMOTE_QR_NONCE_BYTES = 16;
export const REMOTE_SESSION_ID_BYTES = 16;

const bytes = (length: number) =>
  z.string().refine((text) => base64urlDecode(text, length), `must be base64url of ${length} bytes`);

/** Counts UTF-16 code units, as the other ends do. */
export const text = (max: number, min = 1) =>
  z.string().refine(({ length }) => length >= min && length <= max, `must be ${min} to ${max} characters`);

export const base64urlText = (max: number, min: number) => text(max, min).regex(/^[\w-]*$/, 'must be base64url');

export const RemotePublicKey = bytes(REMOTE_KEY_BYTES);
export const RemoteOpaqueToken = bytes(32);
export const RemoteNonce = bytes(REMOTE_NONCE_BYTES);
export const RemoteQrNonce = bytes(REMOTE_QR_NONCE_BYTES);
export const RemoteSessionId = bytes(REMOTE_SESSION_ID_BYTES);
export const RemoteCiphertext = base64urlText(REMOTE_LIMITS.relayCiphertextMaxChars, 22);
export const RemoteUuid = z.guid();
export const RemoteLocalId = text(REMOTE_LIMITS.idMaxChars);
export const RemoteEpochMs = z.int().min(0);
/** Read as epoch milliseconds. */
export const RemoteIsoDateTime = z.iso.datetime().transform(Date.parse).pipe(RemoteEpochMs);
export const RemoteDeviceName = text(REMOTE_LIMITS.deviceNameMaxChars);
export const RemoteAppVersion = text(REMOTE_LIMITS.appVersionMaxChars);
export const RemoteMobilePlatform = z.enum(['android', 'ios']);
export const RemoteApiBaseUrl = text(200).regex(/^https?:\/\/[a-zA-Z\d.-]+(?::\d{1,5})?(?:\/[\w.~-]+)*$/);
