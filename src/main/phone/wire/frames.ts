/** What the relay says, over HTTP and over its socket; and what the phone reads from the screen. */
import { z } from 'zod';
import type { Box } from './box.ts';
import {
  RemoteApiBaseUrl,
  RemoteCiphertext,
  RemoteDeviceName,
  RemoteEpochMs,
  RemoteIsoDateTime,
  RemoteMobilePlatform,
  RemoteNonce,
  RemoteOpaqueToken,
  RemotePublicKey,
  RemoteQrNonce,
  RemoteUuid,
} from './fields.ts';

export const RemoteRegisterDesktopResponse = z.object({
  desktopId: RemoteUuid,
  desktopToken: RemoteOpaqueToken,
  keyChanged: z.boolean(), // the relay knew another key, and has revoked all phones
});

export const RemoteCreatePairingResponse = z.object({
  pairingId: RemoteUuid,
  pairingSecret: RemoteOpaqueToken,
  codeSeed: RemoteOpaqueToken,
  codeDigits: z.literal(6),
  codePeriodSeconds: z.literal(60),
  expiresAt: RemoteIsoDateTime,
  serverTime: RemoteIsoDateTime,
});

export const RemoteWsTicketResponse = z.object({ ticket: RemoteOpaqueToken, expiresAt: RemoteIsoDateTime });

export const RemoteApiError = z.object({
  statusCode: z.int(),
  code: z.string(),
  message: z.string(),
  details: z.array(z.string()).optional(),
  retryAfterSeconds: z.number().optional(),
  resetsAt: z.string().optional(),
});

/** The relay's word that a phone has claimed one of our pairings. */
export const RemoteClaim = z.object({
  mobileDeviceId: RemoteUuid,
  deviceName: RemoteDeviceName,
  platform: RemoteMobilePlatform,
  phonePublicKey: RemotePublicKey,
  pairingId: RemoteUuid,
});
export type RemoteClaim = z.infer<typeof RemoteClaim>;

export const RemotePeer = z.object({
  id: RemoteUuid,
  online: z.boolean(),
  deviceName: RemoteDeviceName,
  platform: RemoteMobilePlatform.optional(),
  phonePublicKey: RemotePublicKey.optional(),
  pairingId: RemoteUuid.optional(),
  pairedAt: RemoteEpochMs.optional(),
});
export type RemotePeer = z.infer<typeof RemotePeer>;

const RemoteRevokeReason = z.enum(['revoked_by_desktop', 'logged_out', 'refresh_token_reuse', 'desktop_key_changed']);
const RemoteWsErrorCode = z.enum(['BAD_FRAME', 'RATE_LIMITED', 'PEER_OFFLINE', 'FORBIDDEN_PEER']);

const frame = <T extends string, F extends z.core.$ZodShape>(t: T, fields: F) =>
  z.object({ t: z.literal(t), ...fields });

export const RemoteServerFrame = z.discriminatedUnion('t', [
  frame('ready', { role: z.enum(['desktop', 'mobile']), selfId: RemoteUuid, peers: z.array(RemotePeer) }),
  frame('presence', { peerId: RemoteUuid, online: z.boolean() }),
  frame('paired', RemoteClaim.shape),
  frame('device_revoked', { mobileDeviceId: RemoteUuid, reason: RemoteRevokeReason }),
  frame('relay', { from: RemoteUuid, n: RemoteNonce, c: RemoteCiphertext }),
  frame('revoked', { reason: RemoteRevokeReason }), // this desktop's own access
  frame('pong', {}),
  frame('error', { code: RemoteWsErrorCode, message: z.string(), peerId: RemoteUuid.optional() }),
]);
export type RemoteServerFrame = z.infer<typeof RemoteServerFrame>;

export type RemoteClientFrame = { t: 'ping' } | ({ t: 'relay'; to: string } & Box);

/** The codes that the desktop tells apart or sends. After any other it connects anew. */
export const REMOTE_WS_CLOSE = {
  normal: 1000,
  protocolError: 4000,
  unauthorized: 4001,
  revoked: 4003,
  replaced: 4009, // another computer has connected as this desktop
  backpressure: 4011,
};

export const remoteWsUrl = (apiBaseUrl: string, ticket: string): string =>
  `${apiBaseUrl.replace(/^http/, 'ws')}/v1/remote/ws?ticket=${encodeURIComponent(ticket)}`;

/** Parsing puts the keys into this order, which the phone expects. */
const RemoteQrPayload = z.strictObject({
  v: z.literal(1),
  api: RemoteApiBaseUrl,
  pid: RemoteUuid,
  ps: RemoteOpaqueToken,
  dpk: RemotePublicKey, // the phone trusts it because it came through the camera
  qn: RemoteQrNonce, // never reaches the relay: by it the phone proves that it saw the screen
});

export const encodeRemotePairingUri = (payload: z.infer<typeof RemoteQrPayload>): string =>
  `halvekevu://pair?p=${Buffer.from(JSON.stringify(RemoteQrPayload.parse(payload))).toString('base64url')}`;
