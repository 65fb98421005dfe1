import { z } from 'zod';
import { count, whole } from '../schema.ts';
import { PaneMetrics, PaneStatus } from './pane.ts';

/** What a pane's program waits for. */
export const PromptKind = z.enum([
  'choice', // a numbered menu
  'confirm',
  'text',
  'password', // answered by the user alone
]);
export type PromptKind = z.infer<typeof PromptKind>;

const event = <T extends string, F extends z.core.$ZodShape>(type: T, fields: F) =>
  z.object({ type: z.literal(type), paneId: z.string(), ...fields });

/** Everything that a running pane reports. */
export const PaneEvent = z.discriminatedUnion('type', [
  event('data', {
    chunk: z.string(),
    offset: count().optional(), // UTF-16 units emitted before this chunk; the application state adds it
  }),
  event('status', { status: PaneStatus }),
  // Never the prompt's text: it can name a user and a host, and the event leaves the process.
  event('prompt', { kind: PromptKind.nullable() }), // null: answered
  event('metrics', { metrics: whole(PaneMetrics) }),
  event('tool_use', { tool: z.string(), detail: z.string() }),
  event('exit', { code: z.number() }),
  event('error', { message: z.string() }),
]);
export type PaneEvent = z.input<typeof PaneEvent>;
