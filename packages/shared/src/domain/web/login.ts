import { z } from 'zod';
import { epochMs, text } from '../../schema.ts';

export const WebLoginStatus = z.enum(['pending', 'browser_open', 'confirmed', 'canceled', 'expired']);
export type WebLoginStatus = z.infer<typeof WebLoginStatus>;

export const WEB_LOGIN_TERMINAL: readonly WebLoginStatus[] = ['confirmed', 'canceled', 'expired'];
export const isWebLoginTerminal = (status: WebLoginStatus): boolean => WEB_LOGIN_TERMINAL.includes(status);

/** Who ended a request; "bot" passes on what the person said in the chat. */
export const WebLoginResolver = z.enum(['user', 'bot', 'system']);
export type WebLoginResolver = z.infer<typeof WebLoginResolver>;

export const WebLoginKind = z.enum([
  'login', // the person signs in, in a visible browser
  'approval', // signed in already; the person only allows the bot to use it
]);
export type WebLoginKind = z.infer<typeof WebLoginKind>;

export const MAX_WEB_LOGIN_REASON = 600;

/** A bot's request that the user sign in to an account, or allow the bot to use it. */
export const WebLoginRequest = z.object({
  id: z.string(),
  accountId: z.string(),
  botId: z.string(),
  kind: WebLoginKind.default('login'),
  conversationId: z.string(),
  runId: z.string(), // the user's turn under which the bot asked
  delegationId: z.string().nullable().default(null), // set when another bot gave it the work
  reason: text(MAX_WEB_LOGIN_REASON).default(''),
  status: WebLoginStatus,
  paneId: z.string().nullable().default(null), // the visible browser; may be closed by now
  createdAt: epochMs(),
  expiresAt: epochMs(), // until then it counts among those that wait, and the bot may not ask anew
  resolvedAt: epochMs().nullable().default(null),
  resolvedBy: WebLoginResolver.nullable().default(null),
  isUnread: z.boolean().default(false), // it ended when the bot no longer waited: its next turn is told
});
export type WebLoginRequest = z.infer<typeof WebLoginRequest>;
