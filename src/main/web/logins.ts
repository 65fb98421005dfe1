import type { WebAccount } from '@halvek/shared/domain/web/account';
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import {
  isWebLoginTerminal,
  MAX_WEB_LOGIN_REASON,
  type WebLoginRequest,
  type WebLoginResolver,
} from '@halvek/shared/domain/web/login';
import { cutText } from '@halvek/shared/values';
import { inTurn } from '../common/inTurn.ts';
import { WebSessionError } from '../state/core/errors.ts';
import type { WebCaller } from './access.ts';
import type { WebAccounts, WebContext } from './accounts.ts';
import { personSignsIn } from './browser/refusals.ts';

export type WebLogins = ReturnType<typeof webLogins>;

export const requestNotFound = (requestId: string) =>
  new WebSessionError(CODES.NOT_FOUND, `login request ${requestId} not found`);

/**
 * The requests by which bots ask the person to sign in, or only to allow them. Each ends exactly once: when the person
 * answers, and not because the bot no longer waits. It is told of a late answer with its next message.
 */
export const webLogins = ({ state, browser, access }: WebContext, accounts: WebAccounts) => {
  const waiters = new Set<{ requestId: string; wake: (ended?: WebLoginRequest) => void }>();
  /** When the person last opened the window for a bot's request, by bot and account. */
  const openedAt = new Map<string, number>();
  const keyOf = ({ botId, accountId }: WebLoginRequest) => `${botId} ${accountId}`;
  /** By account: where the person was last brought to its sign-in page, and whether a bot had asked for that. */
  const visits = new Map<string, { paneId: string; at: number; isAsked: boolean }>();

  const openRequests = (accountId: string, botId?: string) =>
    state.web
      .listWebLoginRequests({ botId })
      .filter((request) => request.accountId === accountId && !isWebLoginTerminal(request.status));

  const requireOpen = (requestId: string): WebLoginRequest => {
    const request = state.web.getWebLoginRequest(requestId);
    if (!request) throw requestNotFound(requestId);
    if (!isWebLoginTerminal(request.status)) return request;
    throw new WebSessionError(CODES.LOGIN_SETTLED, `This login request is already ${request.status}.`);
  };

  const isAwaited = (requestId: string) => [...waiters].some((waiter) => waiter.requestId === requestId);

  const announceEnd = (request: WebLoginRequest) => {
    state.web.pushWebSessionEvent({ type: 'login.resolved', request, at: Date.now() });
    for (const { requestId, wake } of waiters) if (requestId === request.id) wake(request);
    return request;
  };
  const end = (requestId: string, status: 'canceled' | 'confirmed', resolvedBy: WebLoginResolver) => {
    const isUnread = !isAwaited(requestId);
    return announceEnd(state.web.updateWebLoginRequest(requestId, { status, resolvedBy, isUnread }));
  };

  /**
   * The person says that they are in, and no bot needs to ask for that any more. One that may not use the account yet asks
   * for their OK, unless they have opened the login for it: then they can still tell it themselves.
   */
  const answerSignIns = (accountId: string) => {
    for (const request of openRequests(accountId)) {
      if (request.kind === 'approval') continue;
      if (access.approvalOf(request, accountId) === 'granted') end(request.id, 'confirmed', 'user');
      else if (request.status === 'pending') state.web.updateWebLoginRequest(request.id, { kind: 'approval' });
    }
  };

  const noteVisit = (accountId: string, paneId: string, request: WebLoginRequest | null) =>
    void visits.set(accountId, { paneId, at: Date.now(), isAsked: request !== null });

  /** A login in progress is not disturbed: the pane of an open request is shown as it is. */
  const paneFor = async (accountId: string, workspaceId: string, request: WebLoginRequest | null): Promise<string> => {
    const { loginUrl } = access.requireAccount(accountId);
    const panes = browser.panesOf(accountId);
    const inUse = [request, ...openRequests(accountId)].find((one) => one?.paneId && panes.includes(one.paneId));
    if (!inUse?.paneId) {
      // Before the page has loaded, as they may be signing in there already: only without a window does it end with its task.
      const note = (paneId: string | null) => {
        if (paneId) noteVisit(accountId, paneId, request);
        if (request && state.web.getWebLoginRequest(request.id))
          state.web.updateWebLoginRequest(request.id, { paneId });
      };
      return browser.open({ accountId, workspaceId }, loginUrl, { forPerson: note }).catch((error) => {
        note(request?.paneId ?? null);
        throw error;
      });
    }
    await browser.raise(inUse.paneId);
    return inUse.paneId;
  };

  return {
    openRequests,

    /**
     * For a bot that would use the account's window: the person may be signing in there, and look for a code elsewhere
     * without pressing a key. It is over once they have said that they are in, have closed the window, or after a while.
     */
    requireNoSignIn(accountId: string): void {
      const visit = visits.get(accountId);
      if (!visit || Date.now() - visit.at >= state.web.webSessionGuards().loginTtlMs) return;
      const { status, lastLoginAt } = access.requireAccount(accountId);
      const isOver = (lastLoginAt ?? 0) >= visit.at || !browser.hasWindow(visit.paneId);
      const isAwaited =
        openRequests(accountId).some(({ paneId }) => paneId === visit.paneId) ||
        (!visit.isAsked && status !== 'active');
      if (!isOver && isAwaited) throw personSignsIn();
    },

    request(caller: WebCaller, account: WebAccount, reason: string): WebLoginRequest {
      const isOnlyApproval = access.refuseDenied(caller, account) === 'needed' && account.status === 'active';
      const { botId, conversationId, runId, delegationId } = caller;
      const [earlier] = openRequests(account.id, botId);
      let request = state.web.createWebLoginRequest({
        accountId: account.id,
        botId,
        conversationId,
        runId,
        delegationId,
        kind: isOnlyApproval ? 'approval' : 'login',
        reason: cutText(reason, MAX_WEB_LOGIN_REASON),
      });
      if (earlier) {
        const { id, kind, status, paneId } = earlier;
        // The person may be signing in for it just now.
        if (kind === request.kind) request = state.web.updateWebLoginRequest(request.id, { status, paneId });
        announceEnd(state.web.updateWebLoginRequest(id, { status: 'expired', resolvedBy: 'system' }));
      }
      state.web.pushWebSessionEvent({ type: 'login.requested', request, at: Date.now() });
      return request;
    },

    /** Without a request, the person goes to sign in by themselves. */
    async open({
      accountId,
      workspaceId,
      requestId,
    }: {
      accountId: string;
      workspaceId: string;
      requestId?: string | undefined;
    }) {
      access.requireEnabled();
      access.requireAccount(accountId);
      const owner = requestId && state.web.getWebLoginRequest(requestId)?.accountId;
      if (owner && owner !== accountId)
        throw new WebSessionError(CODES.NOT_FOUND, `login request ${requestId} is not for this account`);
      // Two clicks open one window.
      return inTurn(`login ${accountId}`, async () => {
        let request = requestId === undefined ? null : requireOpen(requestId);
        const paneId = await paneFor(accountId, workspaceId, request).finally(() => access.requireAccount(accountId));
        if (request && !state.web.getWebLoginRequest(request.id)) request = null; // gone with its chat: they go on by themselves
        noteVisit(accountId, paneId, request);
        if (request) openedAt.set(keyOf(request), Date.now());
        if (request && (request.status === 'pending' || request.paneId !== paneId)) {
          request = state.web.updateWebLoginRequest(request.id, { status: 'browser_open', paneId });
          state.web.pushWebSessionEvent({ type: 'login.opened', request, at: Date.now() });
        }
        return { paneId, request };
      });
    },

    /** A person says that they are in: by the button, or to a bot soon after they had opened the window for it. */
    async confirm(requestId: string, by: 'user' | 'bot') {
      access.requireEnabled();
      const open = requireOpen(requestId);
      const { accountId, botId, kind, status } = open;
      if (by === 'bot' && status !== 'browser_open') {
        throw new WebSessionError(
          CODES.CONFIRM_USER_ONLY,
          kind === 'approval'
            ? 'Nobody has signed in here: this ask is only for the user’s permission, and only they can give it, with the button on the card.'
            : 'The user has not opened the browser for this login yet, so there is nothing for you to pass on. Only they can say when they are in.',
        );
      }
      // The request outlives their visit, and the bot's word would let it into the account for good.
      const { loginTtlMs } = state.web.webSessionGuards();
      if (by === 'bot' && Date.now() - (openedAt.get(keyOf(open)) ?? 0) >= loginTtlMs) {
        throw new WebSessionError(
          CODES.CONFIRM_USER_ONLY,
          'It is long ago that the user opened the browser for this login. Only they can say now that they are in, with the button on the card.',
        );
      }
      const before = access.requireAccount(accountId);
      // The front page of some sites leads to one that ends the session.
      const seen = browser.shown(before) ?? (await accounts.probe(before));
      // Before it is acknowledged: the login is on the disk, and whoever finds it confirmed finds it measured too.
      if (!(await browser.flush(accountId, 'confirming a login')))
        console.info(`[web-sessions] the session for ${before.label} was not written to disk`);
      const durability = await browser.durability(before);
      access.requireAccount(accountId);

      const isUnread = by === 'user' && !isAwaited(requestId);
      const request = state.web.updateWebLoginRequest(requestId, { status: 'confirmed', resolvedBy: by, isUnread });
      if (state.web.webAccountGrant(botId, accountId)?.mode !== 'deny')
        state.web.decideWebApproval(botId, accountId, 'always');
      const now = Date.now();
      const signedIn = kind === 'login' && ({ status: 'active', lastLoginAt: now } as const);
      const account = state.web.touchWebAccount(accountId, { lastUsedAt: now, durability, ...signedIn });
      announceEnd(request);
      // A bot that is mistaken would send the others to the window in which the person still signs in.
      if (kind === 'login' && by === 'user') answerSignIns(accountId);
      accounts.announceCheck(account, seen);
      return { request, account };
    },

    /** By themselves, without a bot's card. */
    async noteSignIn(accountId: string): Promise<WebAccount> {
      const account = await accounts.noteSignIn(accountId);
      answerSignIns(accountId);
      return account;
    },

    cancel: (requestId: string) => end(requestId, 'canceled', 'user'),

    cancelAll(requests: WebLoginRequest[], by: WebLoginResolver): void {
      for (const { id } of requests) end(id, 'canceled', by);
    },

    /** Until the request ends, the time is over, or nobody waits for the answer any more. */
    wait: (request: WebLoginRequest, timeoutMs: number, signal?: AbortSignal) =>
      new Promise<{ request: WebLoginRequest; timedOut: boolean }>((resolve) => {
        const wake = (ended?: WebLoginRequest) => {
          clearTimeout(timer);
          waiters.delete(waiter);
          signal?.removeEventListener('abort', giveUp);
          resolve({ request: ended ?? state.web.getWebLoginRequest(request.id) ?? request, timedOut: !ended });
        };
        const giveUp = () => wake();
        const waiter = { requestId: request.id, wake };
        const timer = setTimeout(giveUp, timeoutMs);
        waiters.add(waiter);
        signal?.addEventListener('abort', giveUp);
        if (isWebLoginTerminal(request.status)) wake(request);
        else if (signal?.aborted) giveUp();
      }),

    /** The requests stay open: the next start expires them. */
    shutdown(): void {
      for (const { wake } of waiters) wake();
    },
  };
};
