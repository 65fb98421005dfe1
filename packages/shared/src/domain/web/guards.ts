import { z } from 'zod';

const ms = () => z.int().positive();

/** The switch and the limits of web sessions. */
export const WebSessionGuards = z.object({
  enabled: z.boolean().default(true),
  maxAccounts: z.int().min(1).max(200).default(20),
  loginTtlMs: ms().default(10 * 60_000),
  maxOpenLogins: z.int().min(1).max(10).default(3),
  // One bot in one turn. A search with pictures needs more than 20: two calls for each item that it opens.
  maxCallsPerTurn: z.int().min(1).max(200).default(60),
  probeTimeoutMs: ms().default(20_000),
  // Many pages fill in their content after the load event; read at once, they look signed out.
  probeSettleMs: ms().default(800),
  probeSettleMaxMs: ms().default(6000),
});
export type WebSessionGuards = z.infer<typeof WebSessionGuards>;

export const defaultWebSessionGuards = (): WebSessionGuards => WebSessionGuards.parse({});

export const WEB_ERROR_CODES = {
  UNAVAILABLE: 'web/unavailable',
  DISABLED: 'web/disabled',
  NOT_FOUND: 'web/not-found',
  INVALID_ORIGIN: 'web/invalid-origin',
  ORIGIN_MISMATCH: 'web/origin-mismatch',
  DUPLICATE: 'web/duplicate',
  ACCOUNT_LIMIT: 'web/account-limit',
  GRANT_REQUIRED: 'web/grant-required', // the user has given no answer so far
  GRANT_DENIED: 'web/grant-denied',
  ACCOUNT_REVOKED: 'web/account-revoked',
  SESSION_EXPIRED: 'web/session-expired',
  LOGIN_PENDING: 'web/login-pending',
  LOGIN_LIMIT: 'web/login-limit',
  LOGIN_EXPIRED: 'web/login-expired',
  LOGIN_CANCELED: 'web/login-canceled',
  LOGIN_SETTLED: 'web/login-settled',
  TURN_LIMIT: 'web/turn-limit',
  NO_WINDOW: 'web/no-window',
  WINDOW_HIDDEN: 'web/window-hidden', // works once the user brings the account's tab into view
  NAVIGATION_FAILED: 'web/navigation-failed',
  TIMEOUT: 'web/timeout',
  CANCELED: 'web/canceled',
  NO_SESSION: 'web/no-session', // the bot is not in a live turn
  BUSY: 'web/busy',
  ACTIONS_NOT_ALLOWED: 'web/actions-not-allowed', // reading still is
  STALE_PAGE: 'web/stale-page',
  NO_SUCH_ELEMENT: 'web/no-such-element',
  PASSWORD_FIELD: 'web/password-field', // no permission lifts this
  NOT_ACTIONABLE: 'web/not-actionable',
  NOT_EMPTY: 'web/not-empty', // a text would have been erased
  UNSAVED_TEXT: 'web/unsaved-text', // the page would be left, and text in it lost
  CONFIRM_USER_ONLY: 'web/confirm-user-only', // else a bot could give itself the user's identity
} as const;
