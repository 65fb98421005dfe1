/** What the decision service takes from a client. A key that is not listed breaks the protocol. */
import { z } from 'zod';

const id = z.string().regex(/^[\w-]{1,64}$/);
const instructions = z.json().optional();
const meaning = z.string().nullable();

const Question = z.discriminatedUnion('type', [
  z.strictObject({ type: z.literal('choice'), instructions, criteria: z.record(z.string(), meaning) }),
  z.strictObject({ type: z.literal('score'), instructions, criteria: z.array(meaning).min(2) }),
  z.strictObject({
    type: z.literal('noul'),
    instructions,
    criteria: z.strictObject({ true: z.string(), false: z.string() }).nullish(),
  }),
]);

const DecideFrame = z.strictObject({
  t: z.literal('decide'),
  id,
  questions: z
    .record(z.string().regex(/^\w{1,48}$/), Question)
    .refine((questions) => Object.keys(questions).length >= 1 && Object.keys(questions).length <= 10),
  state: z
    .union([z.string(), z.array(z.unknown()), z.record(z.string(), z.unknown())])
    .refine((state) => Buffer.byteLength(JSON.stringify(state)) <= 32_768),
  model: z.enum(['ovix-latest', 'ovix-preview']).optional(),
  deadlineMs: z.int().min(100).max(5000).optional(),
});
export type DecideFrame = z.infer<typeof DecideFrame>;

export const ClientFrame = z.discriminatedUnion('t', [
  DecideFrame,
  z.strictObject({ t: z.literal('cancel'), id }),
  z.strictObject({ t: z.literal('ping') }),
]);
export type ClientFrame = z.infer<typeof ClientFrame>;
