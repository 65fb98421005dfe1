/** The phone link, as the sync screen shows it. */
import { z } from 'zod';
import { epochMs } from '../schema.ts';

export const RemoteConnection = z.enum(['offline', 'connecting', 'online', 'error']);
export type RemoteConnection = z.infer<typeof RemoteConnection>;

export const RemoteStatus = z.object({
  enabled: z.boolean(), // a phone is paired, or the sync screen is open
  connection: RemoteConnection,
  reason: z.string().optional(), // readable, for "error"
  takenOver: z.boolean().optional(), // another computer is connected in place of this one
  notConfigured: z.boolean().optional(), // this start has no relay's address, or no key to it
  allowPaneControl: z.boolean(),
});
export type RemoteStatus = z.infer<typeof RemoteStatus>;

/** The desktop and the phone show it, and the person compares. */
export const RemoteKeyFingerprint = z.string().regex(/^[A-Z2-7]{4}(-[A-Z2-7]{4}){3}$/);
export type RemoteKeyFingerprint = z.infer<typeof RemoteKeyFingerprint>;

/** An open pairing session. Strict, so that no secret of it ever slips into the UI. */
export const RemotePairingView = z.strictObject({
  qrSvg: z.string(),
  code: z.string().regex(/^\d{6}$/),
  codeRotatesAt: epochMs().int(),
  pairingExpiresAt: epochMs().int(), // never extended
  deviceName: z.string(),
  fingerprint: RemoteKeyFingerprint,
  qrPayload: z.string().optional(), // the QR code's text, for end-to-end tests alone
});
export type RemotePairingView = z.infer<typeof RemotePairingView>;

/** A paired phone. */
export const RemoteDevice = z.object({
  mobileDeviceId: z.string(),
  deviceName: z.string(),
  platform: z.string(),
  pairedAt: epochMs().int(),
  lastSeenAt: epochMs().int().nullable(),
  online: z.boolean(),
});
export type RemoteDevice = z.infer<typeof RemoteDevice>;

export interface RemoteLastEvent {
  type: 'paired' | 'revoked' | 'error' | 'expired'; // expired: the pairing session reached its end
  deviceName?: string;
  message?: string;
}

export interface RemoteChanged {
  status: RemoteStatus;
  pairing: RemotePairingView | null;
  devices: RemoteDevice[];
  lastEvent?: RemoteLastEvent; // repeated until the next one
}

export const RemoteRevokeDeviceInput = z.object({ mobileDeviceId: z.string().min(1) });
export type RemoteRevokeDeviceInput = z.infer<typeof RemoteRevokeDeviceInput>;

export const RemoteSetAllowPaneControlInput = z.object({ allow: z.boolean() });
export type RemoteSetAllowPaneControlInput = z.infer<typeof RemoteSetAllowPaneControlInput>;
