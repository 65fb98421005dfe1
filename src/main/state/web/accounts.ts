import { randomUUID } from 'node:crypto';
import { isCalled, WebAccount, webOriginOf, webPartitionFor } from '@halvek/shared/domain/web/account';
import { WEB_ERROR_CODES } from '@halvek/shared/domain/web/guards';
import { definedOnly } from '@halvek/shared/values';
import type { StateContext } from '../core/context.ts';
import { WebSessionError } from '../core/errors.ts';
import type { WebAccountRecords } from './index.ts';

export const webAccountRecords = ({ state, store, now }: StateContext<'web'>): WebAccountRecords => {
  const { snapshot } = store;

  const replaceAccount = (old: WebAccount, account: WebAccount): WebAccount => {
    snapshot.webAccounts = snapshot.webAccounts.map((other) => (other === old ? account : other));
    state.web.pushWebAccounts();
    return account;
  };

  return {
    listWebAccounts: () => [...snapshot.webAccounts],

    getWebAccount: (accountId) => snapshot.webAccounts.find(({ id }) => id === accountId) ?? null,

    requireWebAccount(accountId) {
      const account = state.web.getWebAccount(accountId);
      if (!account) throw new WebSessionError(WEB_ERROR_CODES.NOT_FOUND, `web account ${accountId} not found`);
      return account;
    },

    webAccountsView: () => ({
      accounts: state.web.listWebAccounts(),
      grants: [...snapshot.webAccountGrants],
      guards: state.web.webSessionGuards(),
    }),

    createWebAccount(input, createdBy) {
      const { enabled, maxAccounts } = state.web.webSessionGuards();
      if (!enabled) {
        throw new WebSessionError(WEB_ERROR_CODES.DISABLED, 'Web sessions are switched off in this install.');
      }
      if (snapshot.webAccounts.length >= maxAccounts) {
        throw new WebSessionError(
          WEB_ERROR_CODES.ACCOUNT_LIMIT,
          `You already have ${maxAccounts} web accounts — remove one before adding another.`,
        );
      }
      const site = webOriginOf(input.site);
      if (!site) {
        throw new WebSessionError(WEB_ERROR_CODES.INVALID_ORIGIN, `"${input.site}" is not an http(s) site address.`);
      }
      const label = input.label.trim();
      if (snapshot.webAccounts.some((other) => other.site === site && isCalled(other, label))) {
        throw new WebSessionError(
          WEB_ERROR_CODES.DUPLICATE,
          `You already have an account called "${label}" at ${site}.`,
        );
      }
      const id = randomUUID();
      const account = WebAccount.parse({
        id,
        label,
        site,
        partition: webPartitionFor(id),
        loginUrl: input.loginUrl ?? site,
        probeUrl: input.probeUrl ?? site,
        note: input.note,
        createdAt: now(),
        createdBy,
      });
      snapshot.webAccounts = [...snapshot.webAccounts, account];
      state.web.pushWebAccounts();
      return account;
    },

    updateWebAccount(accountId, patch) {
      const old = state.web.requireWebAccount(accountId);
      const account = WebAccount.parse({
        ...old,
        ...definedOnly({ ...patch, label: patch.label?.trim() }),
      });
      return replaceAccount(old, account);
    },

    deleteWebAccount(accountId) {
      const account = state.web.requireWebAccount(accountId);
      const grants = snapshot.webAccountGrants.filter((grant) => grant.accountId !== accountId);
      const requests = snapshot.webLoginRequests.filter((request) => request.accountId !== accountId);
      const removed = {
        accountId,
        grants: snapshot.webAccountGrants.length - grants.length,
        loginRequests: snapshot.webLoginRequests.length - requests.length,
      };
      snapshot.webAccounts = snapshot.webAccounts.filter((other) => other !== account);
      snapshot.webAccountGrants = grants;
      snapshot.webLoginRequests = requests;
      state.web.pushWebAccounts();
      state.web.pushWebLoginRequests();
      return removed;
    },

    touchWebAccount(accountId, fields) {
      const old = state.web.requireWebAccount(accountId);
      return replaceAccount(old, { ...old, ...definedOnly(fields) });
    },

    forgetShortSignIns() {
      for (const { id, status, durability } of snapshot.webAccounts)
        if (status === 'active' && durability === 'session-only')
          state.web.touchWebAccount(id, { status: 'unknown', durability: 'unknown' });
    },

    pushWebAccounts: () => store.changed({ show: ['webAccounts', 'webAccountGrants'], save: { webAccounts: 'all' } }),
  };
};
