/** What is inside every box: who sealed it, when, as the how-manieth, in which direction, and the body. */
import { randomBytes } from 'node:crypto';
import { z } from 'zod';
import { base64urlEncode, type Box, open, seal } from './box.ts';
import { REMOTE_SESSION_ID_BYTES, RemoteEpochMs, RemoteSessionId, text } from './fields.ts';
import { REMOTE_LIMITS } from './limits.ts';
import type { RemoteReplayGuard } from './replayGuard.ts';

export const MAX_ERROR_CHARS = 1000;

const id = text(REMOTE_LIMITS.rpcIdMaxChars);
const anything = z.unknown().optional();

const RemoteReqBody = z.object({ k: z.literal('req'), id, m: text(64), p: anything });
export type RemoteReqBody = z.infer<typeof RemoteReqBody>;

const RemoteBody = z.union([
  RemoteReqBody,
  z.object({ k: z.literal('res'), id, ok: z.literal(true), data: anything }),
  z.object({
    k: z.literal('res'),
    id,
    ok: z.literal(false),
    error: z.object({ code: text(64), message: text(MAX_ERROR_CHARS, 0) }),
  }),
  z.object({ k: z.literal('evt'), e: text(64), d: anything }),
]);
export type RemoteBody = z.infer<typeof RemoteBody>;

const RemoteEnvelope = z.object({
  v: z.literal(1),
  sid: RemoteSessionId,
  seq: z.int().min(1),
  ts: RemoteEpochMs,
  dir: z.enum(['d2m', 'm2d']), // both directions have one key, so the relay could hand our own boxes back
  body: RemoteBody,
});

/** Seals for the phone, as one numbered session. null for a body that is too large; the phone accepts the gap. */
export const createRemoteEnvelopeSender = (sharedKey: Uint8Array) => {
  const sid = base64urlEncode(randomBytes(REMOTE_SESSION_ID_BYTES));
  let seq = 0;
  return (body: RemoteBody): Box | null => {
    const plaintext = Buffer.from(JSON.stringify({ v: 1, sid, seq: ++seq, ts: Date.now(), dir: 'd2m', body }));
    return plaintext.length > REMOTE_LIMITS.envelopePlaintextMaxBytes ? null : seal(sharedKey, plaintext);
  };
};

/** The body that the phone has sealed, or why the box is refused. */
export const openRemoteEnvelope = (sharedKey: Uint8Array, box: Box, guard: RemoteReplayGuard) => {
  const value = open(sharedKey, box);
  if (value === undefined) return 'decrypt';
  const { data: envelope } = RemoteEnvelope.safeParse(value);
  if (!envelope) return 'schema';
  if (envelope.dir !== 'm2d') return 'direction';
  const verdict = guard.check(envelope);
  return verdict === 'ok' ? envelope.body : verdict;
};
