/** What a phone can ask for. */
import { MissionStatus } from '@halvek/shared/domain/mission';
import { z } from 'zod';
import { RemoteError } from '../remoteError.ts';
import {
  base64urlText,
  RemoteAppVersion,
  RemoteDeviceName,
  RemoteEpochMs,
  RemoteLocalId as id,
  RemoteQrNonce,
  text,
} from './fields.ts';
import { REMOTE_LIMITS as LIMITS } from './limits.ts';
import { RemoteBoard, RemoteMissionMessage, RemoteMissionSummary, RemoteSnapshot } from './records.ts';

export const RemoteUploadMime = z.enum([
  'image/jpeg',
  'image/png',
  'image/heic',
  'audio/m4a',
  'audio/mp4',
  'audio/aac',
  'audio/webm',
]);
export type RemoteUploadMime = z.infer<typeof RemoteUploadMime>;

const RemotePaneKey = z.enum([
  ...(['enter', 'esc', 'tab', 'up', 'down', 'ctrl-c', 'y', 'n'] as const),
  ...(['1', '2', '3', '4', '5', '6', '7', '8', '9'] as const),
]);

/** The time-out is the phone's; the desktop keeps to none. */
const rpc = <P extends z.ZodType, R extends z.ZodType>(
  params: P,
  result: R,
  timeoutMs: number = LIMITS.rpcDefaultTimeoutMs,
) => ({ params, result, timeoutMs });

const MissionRef = z.strictObject({ missionId: id });
const PaneRef = z.strictObject({ paneId: id });
const EmptyResult = z.object({});
const upTo = (max: number) => z.int().min(1).max(max);

export const REMOTE_RPC_METHODS = {
  hello: rpc(
    z.strictObject({ qn: RemoteQrNonce, deviceName: RemoteDeviceName, appVersion: RemoteAppVersion }),
    z.object({ desktopName: RemoteDeviceName, appVersion: RemoteAppVersion }),
  ),
  snapshot: rpc(z.strictObject({}), RemoteSnapshot),

  'mission.get': rpc(MissionRef, z.object({ mission: RemoteMissionSummary, board: RemoteBoard })),
  'mission.messages': rpc(
    MissionRef.extend({
      since: RemoteEpochMs.optional(),
      before: RemoteEpochMs.optional(),
      limit: upTo(LIMITS.messagesMaxLimit).default(LIMITS.messagesDefaultLimit),
    }).refine((p) => p.since === undefined || p.before === undefined, 'since and before are mutually exclusive'),
    z.object({ messages: z.array(RemoteMissionMessage).max(LIMITS.messagesMaxLimit), hasMore: z.boolean() }),
  ),
  'mission.send': rpc(
    MissionRef.extend({
      text: text(LIMITS.missionTextMaxChars).optional(),
      attachmentIds: z.array(id).min(1).max(LIMITS.missionSendMaxAttachments).optional(),
    }).refine((p) => p.text !== undefined || p.attachmentIds, 'text or attachmentIds required'),
    z.object({ messageId: id }),
    30_000,
  ),
  'mission.control': rpc(
    MissionRef.extend({ action: z.enum(['pause', 'resume', 'abort']) }),
    z.object({ status: MissionStatus }),
    30_000,
  ),

  'upload.begin': rpc(
    z
      .strictObject({
        name: text(LIMITS.uploadNameMaxChars),
        mime: RemoteUploadMime,
        size: upTo(LIMITS.uploadMaxBytes),
        kind: z.enum(['image', 'audio']),
      })
      .refine(({ mime, kind }) => mime.startsWith(`${kind}/`), 'mime does not match kind'),
    z.object({ uploadId: id }),
  ),
  'upload.chunk': rpc(
    z.strictObject({
      uploadId: id,
      index: z.int().min(0).lt(LIMITS.uploadMaxChunks),
      data: base64urlText(Math.ceil((LIMITS.uploadChunkMaxBytes * 4) / 3), 2),
    }),
    EmptyResult,
    30_000,
  ),
  'upload.commit': rpc(MissionRef.extend({ uploadId: id }), z.object({ attachmentId: id }), 30_000),
  'voice.send': rpc(MissionRef.extend({ uploadId: id }), z.object({ text: z.string(), messageId: id }), 120_000),

  'pane.scrollback': rpc(
    PaneRef.extend({ maxChars: upTo(LIMITS.scrollbackMaxChars).default(LIMITS.scrollbackMaxChars) }),
    z.object({ text: text(LIMITS.scrollbackMaxChars, 0) }),
  ),
  'pane.send': rpc(
    PaneRef.extend({
      // Enter and Escape are pressed by "pane.keys".
      text: text(LIMITS.paneSendMaxChars).regex(/^[\P{Cc}\t\n]*$/u, 'must not contain control characters'),
      submit: z.boolean().default(true),
    }),
    EmptyResult,
  ),
  'pane.keys': rpc(PaneRef.extend({ key: RemotePaneKey }), EmptyResult),
  'pane.interrupt': rpc(PaneRef, EmptyResult),
  'pane.subscribe': rpc(PaneRef, EmptyResult),
  'pane.unsubscribe': rpc(PaneRef, EmptyResult),
};

export type Method = keyof typeof REMOTE_RPC_METHODS;
export type Params<M extends Method> = z.output<(typeof REMOTE_RPC_METHODS)[M]['params']>;
export type Result<M extends Method> = z.output<(typeof REMOTE_RPC_METHODS)[M]['result']>;
type Request = { [M in Method]: { method: M; params: Params<M> } }[Method];

export const validateRemoteRpcRequest = (method: string, params: unknown): Request => {
  if (!Object.hasOwn(REMOTE_RPC_METHODS, method)) throw new RemoteError('METHOD_NOT_FOUND', 'Unknown method');
  const { data, error } = REMOTE_RPC_METHODS[method as Method].params.safeParse(params);
  if (!error) return { method, params: data } as Request;
  const issues = error.issues.map(({ path, message }) => `${path.join('.') || '(root)'}: ${message}`);
  throw new RemoteError('INVALID_PARAMS', issues.join('; '));
};
