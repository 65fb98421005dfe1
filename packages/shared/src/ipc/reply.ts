import { z } from 'zod';

/** How a request fails: the code is for programs and never holds "]" or white space, the message is for people. */
export const IpcError = z.object({
  ok: z.literal(false),
  code: z.string(),
  message: z.string(),
});
export type IpcError = z.infer<typeof IpcError>;

export type IpcReply<T = unknown> = { ok: true; data: T } | IpcError;
