import { randomUUID } from 'node:crypto';
import { WEB_ERROR_CODES } from '@halvek/shared/domain/web/guards';
import { isWebLoginTerminal, WebLoginRequest } from '@halvek/shared/domain/web/login';
import { definedOnly } from '@halvek/shared/values';
import type { StateContext } from '../core/context.ts';
import { WebSessionError } from '../core/errors.ts';
import type { WebLoginRequests } from './index.ts';

export const webLoginRequests = ({ state, store, now }: StateContext<'web'>): WebLoginRequests => {
  const { snapshot } = store;

  return {
    listWebLoginRequests: ({ botId, status } = {}) =>
      snapshot.webLoginRequests.filter(
        (request) =>
          (botId === undefined || request.botId === botId) && (status === undefined || request.status === status),
      ),

    getWebLoginRequest: (requestId) => snapshot.webLoginRequests.find(({ id }) => id === requestId) ?? null,

    createWebLoginRequest(input) {
      state.web.requireWebAccount(input.accountId);
      const { loginTtlMs, maxOpenLogins } = state.web.webSessionGuards();
      const createdAt = now();
      // An older one stays on its card, but holds up nobody.
      const open = snapshot.webLoginRequests.filter(
        ({ status, expiresAt }) => !isWebLoginTerminal(status) && expiresAt > createdAt,
      );
      if (open.some(({ botId, accountId }) => botId === input.botId && accountId === input.accountId)) {
        const code = input.kind === 'approval' ? WEB_ERROR_CODES.GRANT_REQUIRED : WEB_ERROR_CODES.SESSION_EXPIRED;
        state.web.noteWebUse(input, { accountId: input.accountId, inWindow: true, code }); // this run waits for it, too
        throw new WebSessionError(
          WEB_ERROR_CODES.LOGIN_PENDING,
          'This bot already has a login request open for this account.',
        );
      }
      if (open.length >= maxOpenLogins) {
        throw new WebSessionError(
          WEB_ERROR_CODES.LOGIN_LIMIT,
          `There are already ${maxOpenLogins} logins waiting — finish one first.`,
        );
      }
      const request = WebLoginRequest.parse({
        ...input,
        id: randomUUID(),
        status: 'pending',
        createdAt,
        expiresAt: createdAt + loginTtlMs,
      });
      snapshot.webLoginRequests = [...snapshot.webLoginRequests, request];
      state.web.pushWebLoginRequests();
      return request;
    },

    updateWebLoginRequest(requestId, patch) {
      const old = state.web.getWebLoginRequest(requestId);
      if (!old) throw new WebSessionError(WEB_ERROR_CODES.NOT_FOUND, `login request ${requestId} not found`);
      if (patch.status && isWebLoginTerminal(old.status)) {
        throw new WebSessionError(WEB_ERROR_CODES.LOGIN_SETTLED, `This login request is already ${old.status}.`);
      }
      const { kind, status, paneId, isUnread } = patch;
      const request: WebLoginRequest = { ...old, ...definedOnly({ kind, status, paneId, isUnread }) };
      // Only the step that ends it: a pane that closes later must not change when and by whom that was.
      if (patch.status && isWebLoginTerminal(patch.status)) {
        request.resolvedAt = now();
        request.resolvedBy = patch.resolvedBy ?? old.resolvedBy ?? 'system';
      }
      snapshot.webLoginRequests = snapshot.webLoginRequests.map((other) => (other === old ? request : other));
      state.web.pushWebLoginRequests();
      return request;
    },

    removeWebLoginRequests(conversationIds) {
      const isEmptied = ({ conversationId }: WebLoginRequest) => conversationIds.includes(conversationId);
      if (!snapshot.webLoginRequests.some(isEmptied)) return;
      snapshot.webLoginRequests = snapshot.webLoginRequests.flatMap((request) => {
        if (!isEmptied(request)) return request;
        const begun = snapshot.botDelegations.find((row) => row.rootMessageId === request.runId && row.depth === 1);
        return begun ? { ...request, conversationId: begun.conversationId } : [];
      });
      state.web.pushWebLoginRequests();
    },

    expireOpenWebLoginRequests() {
      const open = snapshot.webLoginRequests.filter(({ status }) => !isWebLoginTerminal(status));
      if (open.length === 0) return 0;
      const by = { resolvedAt: now(), resolvedBy: 'system' } as const;
      const ended = { status: 'expired', paneId: null, isUnread: true, ...by } as const;
      snapshot.webLoginRequests = snapshot.webLoginRequests.map((request) =>
        open.includes(request) ? { ...request, ...ended } : request,
      );
      state.web.pushWebLoginRequests();
      return open.length;
    },

    pushWebLoginRequests: () => store.changed({ show: ['webLoginRequests'], save: { webLoginRequests: 'all' } }),
  };
};
