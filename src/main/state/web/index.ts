import type { BotAnswerCard } from '@halvek/shared/domain/bot/answerCard';
import type {
  WebAccount,
  WebAccountCreateInput,
  WebAccountCreator,
  WebAccountGrant,
  WebAccountUpdateInput,
  WebApprovalDecision,
  WebGrantMode,
} from '@halvek/shared/domain/web/account';
import type { WebSessionEvent } from '@halvek/shared/domain/web/event';
import type { WebSessionGuards } from '@halvek/shared/domain/web/guards';
import type { WebLoginKind, WebLoginRequest, WebLoginResolver, WebLoginStatus } from '@halvek/shared/domain/web/login';
import type { z } from 'zod';
import type { StateContext } from '../core/context.ts';
import { webAccountRecords } from './accounts.ts';
import { webDropBoxes } from './dropBoxes.ts';
import { webAccountGrants } from './grants.ts';
import { webSessionGuardsFromEnv } from './guards.ts';
import { webLoginRequests } from './logins.ts';

/**
 * The user's accounts at other sites, which bots may use them and who waits for a login. Nothing that a site wrote is
 * kept here: sessions lie in the accounts' browser profiles. Refusals are `WebSessionError`s and change nothing.
 */
export interface WebRecords extends WebAccountRecords, WebAccountGrants, WebLoginRequests, WebDropBoxes {
  /** The limits from the environment, the same for the whole run. */
  webSessionGuards(): WebSessionGuards;
  /** Tells the UI what happens in a session. Nothing of it is kept. */
  pushWebSessionEvent(event: WebSessionEvent): void;
}

export interface WebAccountRecords {
  listWebAccounts(): WebAccount[];
  getWebAccount(accountId: string): WebAccount | null;
  requireWebAccount(accountId: string): WebAccount;
  webAccountsView(): { accounts: WebAccount[]; grants: WebAccountGrant[]; guards: WebSessionGuards };
  createWebAccount(input: WebAccountCreateInput, createdBy: z.input<typeof WebAccountCreator>): WebAccount;
  updateWebAccount(accountId: string, patch: WebAccountUpdateInput): WebAccount;
  /** The records only: its panes and its browser profile must be gone before. */
  deleteWebAccount(accountId: string): { accountId: string; grants: number; loginRequests: number };
  /** Notes what a use or a login has shown. */
  touchWebAccount(
    accountId: string,
    fields: Partial<Pick<WebAccount, 'lastUsedAt' | 'lastLoginAt' | 'status' | 'durability'>>,
  ): WebAccount;
  /** After a start: what a site gave only until the app closes is most likely gone, so it must not be told as signed in. */
  forgetShortSignIns(): void;
  /** Shows the accounts and their grants. */
  pushWebAccounts(): void;
}

export interface WebAccountGrants {
  webAccountGrant(botId: string, accountId: string): WebAccountGrant | null;
  upsertWebAccountGrant(botId: string, accountId: string, mode: WebGrantMode): WebAccountGrant;
  /** False: there was none. */
  revokeWebAccountGrant(botId: string, accountId: string): boolean;
  /** null for "once", which the caller remembers for the turn. */
  decideWebApproval(botId: string, accountId: string, decision: WebApprovalDecision): WebAccountGrant | null;
}

export interface WebLoginRequests {
  listWebLoginRequests(filter?: { botId?: string; status?: WebLoginStatus }): WebLoginRequest[];
  getWebLoginRequest(requestId: string): WebLoginRequest | null;
  createWebLoginRequest(input: {
    accountId: string;
    botId: string;
    conversationId: string;
    runId: string;
    delegationId?: string | null;
    kind?: WebLoginKind;
    reason?: string;
  }): WebLoginRequest;
  /** A request ends once: a second end is refused. */
  updateWebLoginRequest(
    requestId: string,
    patch: Partial<Pick<WebLoginRequest, 'isUnread' | 'kind' | 'paneId' | 'status'>> & {
      resolvedBy?: WebLoginResolver;
    },
  ): WebLoginRequest;
  /** They go with these chats, whose records are gone. One for a task of another chat stays there, as the task does. */
  removeWebLoginRequests(conversationIds: readonly string[]): void;
  /** After a start: the windows and bots that waited are gone. The bots hear of it. Gives back how many did. */
  expireOpenWebLoginRequests(): number;
  pushWebLoginRequests(): void;
}

/** Why a bot could not use an account. */
export interface WebRefusal {
  botId: string;
  accountId: string;
  /** Whether it wanted to act there or go elsewhere, not just to look. */
  inWindow: boolean;
  code: string;
}

/** What the web tools have found, kept for the answer of the same bot in the same run. */
export interface WebDropBoxes {
  putWebAnswerCards(botId: string, runId: string, cards: readonly BotAnswerCard[]): void;
  /** Once: no two answers get the same cards. */
  takeWebAnswerCards(botId: string, runId: string): BotAnswerCard[];
  putWebItemImages(botId: string, runId: string, itemId: string, images: readonly string[]): void;
  getWebItemImages(botId: string, runId: string, itemId: string): string[];
  /** How a bot's use of an account went: `code` is that of the refusal, and null when it has worked. */
  noteWebUse(
    by: { runId: string; botId: string },
    use: Pick<WebRefusal, 'accountId' | 'inWindow'> & { code: string | null },
  ): void;
  /** The accounts that the bots of a run have not got into, up to its end, though the person could have let them. */
  webRefusals(runId: string): WebRefusal[];
  /** Forgets the cards and pictures that a run has left, of every bot. */
  clearWebAnswerCards(runId: string): void;
}

export const createWebRecords = (ctx: StateContext<'web'>): WebRecords => {
  let guards: WebSessionGuards | undefined;
  return {
    webSessionGuards: () => (guards ??= webSessionGuardsFromEnv()),
    pushWebSessionEvent: (event) => ctx.store.push('web:event', event),
    ...webAccountRecords(ctx),
    ...webAccountGrants(ctx),
    ...webLoginRequests(ctx),
    ...webDropBoxes(),
  };
};
