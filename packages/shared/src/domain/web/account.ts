import { z } from 'zod';
import { epochMs, text } from '../../schema.ts';

export const MAX_WEB_URL = 2048;

/** The only schemes that a web account may name or open. */
export const WEB_ALLOWED_PROTOCOLS: readonly string[] = ['https:', 'http:'];

/** The origin of an http or https address in its canonical form, or null. */
export const webOriginOf = (value: string): string | null => {
  const url = URL.parse(value.trim());
  return url && WEB_ALLOWED_PROTOCOLS.includes(url.protocol) ? url.origin : null;
};

/** Whether a text is exactly an origin: no path, no capitals, no default port. */
export const isWebOrigin = (value: string): boolean => webOriginOf(value) === value.trim();

export const isWebUrl = (value: string): boolean => webOriginOf(value) !== null;

export const isSameWebOrigin = (a: string, b: string): boolean => isWebUrl(a) && webOriginOf(a) === webOriginOf(b);

export const WEB_ACCOUNT_ID = /^[A-Za-z0-9][A-Za-z0-9_-]{0,63}$/;
/** "persist:" makes the browser keep the profile on disk. */
export const WEB_PARTITION_PREFIX = 'persist:evu-web-';

/** The browser profile of an account. It is always derived from the id, so that no input can name another profile. */
export const webPartitionFor = (accountId: string): string => WEB_PARTITION_PREFIX + accountId;

export const isWebPartition = (value: string): boolean =>
  value.startsWith(WEB_PARTITION_PREFIX) && WEB_ACCOUNT_ID.test(value.slice(WEB_PARTITION_PREFIX.length));

export const WebAccountStatus = z.enum([
  'unknown', // nobody has judged the session yet
  'active',
  'expired', // the site signed the user out
  'revoked', // the session was deleted from this computer
]);
export type WebAccountStatus = z.infer<typeof WebAccountStatus>;

/** Whether a sign-in survives the app closing; only ever measured. */
export const WebSessionDurability = z.enum(['unknown', 'durable', 'session-only']);
export type WebSessionDurability = z.infer<typeof WebSessionDurability>;

export const WebAccountCreator = z.object({
  kind: z.enum(['user', 'bot']),
  botId: z.string().nullable().default(null), // stays when the bot is deleted
});
export type WebAccountCreator = z.infer<typeof WebAccountCreator>;

export const MAX_WEB_ACCOUNT_LABEL = 80;
export const MAX_WEB_ACCOUNT_NOTE = 400;

export const WebAccountShape = z.object({
  id: z.string().regex(WEB_ACCOUNT_ID),
  label: text(1, MAX_WEB_ACCOUNT_LABEL),
  site: text(MAX_WEB_URL).refine(isWebOrigin, 'site must be an http(s) origin'),
  partition: z.string().refine(isWebPartition, 'not an evu-web partition'),
  loginUrl: text(MAX_WEB_URL).refine(isWebUrl, 'loginUrl must be an http(s) URL'),
  probeUrl: text(MAX_WEB_URL).refine(isWebUrl, 'probeUrl must be an http(s) URL'), // the page that a check opens
  status: WebAccountStatus.default('unknown'),
  durability: WebSessionDurability.default('unknown'),
  actionsAllowed: z.boolean().default(false), // whether bots may do more than read
  note: text(MAX_WEB_ACCOUNT_NOTE).default(''),
  createdAt: epochMs(),
  lastLoginAt: epochMs().nullable().default(null),
  lastUsedAt: epochMs().nullable().default(null),
  createdBy: WebAccountCreator.prefault({ kind: 'user' }),
});

/**
 * An identity of the user at another site, which bots may use. It never holds a credential. Bots may propose accounts,
 * so the pages that the app opens first must lie on the very site that the card shows.
 */
export const WebAccount = WebAccountShape.refine((account) => account.partition === webPartitionFor(account.id), {
  message: 'partition must be derived from the account id',
  path: ['partition'],
})
  .refine((account) => isSameWebOrigin(account.loginUrl, account.site), {
    message: 'loginUrl must be same-origin as site',
    path: ['loginUrl'],
  })
  .refine((account) => isSameWebOrigin(account.probeUrl, account.site), {
    message: 'probeUrl must be same-origin as site',
    path: ['probeUrl'],
  });
export type WebAccount = z.infer<typeof WebAccount>;

export const WebAccountCreateInput = z.object({
  label: text(1, MAX_WEB_ACCOUNT_LABEL),
  site: text(MAX_WEB_URL), // any page of the site; its origin is kept
  loginUrl: text(MAX_WEB_URL).optional(),
  probeUrl: text(MAX_WEB_URL).optional(),
  note: text(MAX_WEB_ACCOUNT_NOTE).optional(),
});
export type WebAccountCreateInput = z.infer<typeof WebAccountCreateInput>;

/** Capitals tell no two accounts apart. */
export const isCalled = (account: Pick<WebAccount, 'label'>, label: string): boolean =>
  account.label.trim().toLowerCase() === label.trim().toLowerCase();

/** The site stays as it is: else what one site has stored, such as a sign-in, would end up under the name of another. */
export const WebAccountUpdateInput = z.object({
  label: text(1, MAX_WEB_ACCOUNT_LABEL).optional(),
  loginUrl: text(MAX_WEB_URL).optional(),
  probeUrl: text(MAX_WEB_URL).optional(),
  note: text(MAX_WEB_ACCOUNT_NOTE).optional(),
  status: WebAccountStatus.optional(),
  actionsAllowed: z.boolean().optional(),
});
export type WebAccountUpdateInput = z.infer<typeof WebAccountUpdateInput>;

export const WebGrantMode = z.enum(['always', 'deny']);
export type WebGrantMode = z.infer<typeof WebGrantMode>;

/** Whether one bot may use one account without asking. */
export const WebAccountGrant = z.object({
  botId: z.string(),
  accountId: z.string(),
  mode: WebGrantMode,
  createdAt: epochMs(),
  updatedAt: epochMs(),
});
export type WebAccountGrant = z.infer<typeof WebAccountGrant>;

/** The user's answer to a bot that asks for an account; "once" holds for the current turn and stores nothing. */
export const WebApprovalDecision = z.enum(['once', 'always', 'deny']);
export type WebApprovalDecision = z.infer<typeof WebApprovalDecision>;
