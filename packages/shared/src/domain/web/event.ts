import { z } from 'zod';
import { epochMs, text, whole } from '../../schema.ts';
import { MAX_WEB_URL, WebAccountStatus, WebSessionDurability } from './account.ts';
import { WebLoginRequest } from './login.ts';
import { MAX_WEB_PROBE_TITLE, WebActionKind, WebElementRole } from './page.ts';

const login = <T extends string>(type: T) =>
  z.object({ type: z.literal(type), request: whole(WebLoginRequest), at: epochMs() });

/** What happens in web sessions, pushed to the UI as it happens and stored nowhere. */
export const WebSessionEvent = z.discriminatedUnion('type', [
  login('login.requested'),
  login('login.opened'),
  login('login.resolved'),
  z.object({
    type: z.literal('account.checked'),
    accountId: z.string(),
    status: WebAccountStatus,
    durability: WebSessionDurability.default('unknown'), // as last measured
    finalUrl: text(MAX_WEB_URL),
    title: text(MAX_WEB_PROBE_TITLE),
    at: epochMs(),
  }),
  // Shows afterwards what a bot did in the user's name. It holds no page text and nothing that was typed.
  z.object({
    type: z.literal('account.acted'),
    accountId: z.string(),
    botId: z.string(),
    action: WebActionKind,
    role: WebElementRole.nullable().default(null),
    finalUrl: text(MAX_WEB_URL),
    at: epochMs(),
  }),
  z.object({
    type: z.literal('account.revoked'),
    accountId: z.string(),
    wiped: z.boolean(), // false: the session may still be on disk, and the user is told so
    at: epochMs(),
  }),
  z.object({
    type: z.literal('error'),
    accountId: z.string().nullable().default(null),
    botId: z.string().nullable().default(null),
    requestId: z.string().nullable().default(null),
    code: z.string(),
    message: text(2000),
    at: epochMs(),
  }),
]);
/** Events are pushed unparsed, so a field with a default may be absent. */
export type WebSessionEvent = z.input<typeof WebSessionEvent>;
