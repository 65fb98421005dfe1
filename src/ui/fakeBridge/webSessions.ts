/** Web accounts in every look, with a bot that is denied and a request of each kind. */
import { WebAccount, type WebAccountGrant, webPartitionFor } from '@halvek/shared/domain/web/account';
import { defaultWebSessionGuards } from '@halvek/shared/domain/web/guards';
import { WebLoginRequest } from '@halvek/shared/domain/web/login';
import { WebSessionProbe } from '@halvek/shared/domain/web/page';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { Replies } from './fakeBridge.ts';

const now = Date.now();

export const anAccount = (label: string, fields: object = {}): WebAccount => {
  const id = label.toLowerCase().replace(/\W/g, '');
  const { site = `https://${id}.example` } = fields as Partial<WebAccount>;
  const partition = webPartitionFor(id);
  return WebAccount.parse({ id, label, site, partition, loginUrl: site, probeUrl: site, createdAt: now, ...fields });
};

export const aLoginRequest = (id: string, fields: Partial<WebLoginRequest> = {}): WebLoginRequest =>
  WebLoginRequest.parse({
    id,
    accountId: 'shop',
    botId: 'atlas',
    conversationId: 'with-atlas',
    runId: 'r3',
    reason: 'To look up your last order.',
    status: 'pending',
    createdAt: now,
    expiresAt: now + 100_000,
    ...fields,
  });

const grant = (botId: string, mode: WebAccountGrant['mode']): WebAccountGrant => ({
  botId,
  accountId: 'forum',
  mode,
  createdAt: now,
  updatedAt: now,
});
const signedIn = { status: 'active', lastLoginAt: now - 86_400_000, lastUsedAt: now - 600_000 };

export const sampleWebSessions = {
  webAccounts: [
    anAccount('Forum', { ...signedIn, loginUrl: 'https://forum.example/login', actionsAllowed: true }),
    anAccount('Bank of a rather long name (the family account)', { ...signedIn, durability: 'session-only' }),
    anAccount('Shop', { createdBy: { kind: 'bot', botId: 'atlas' } }),
    anAccount('Mail', { status: 'expired' }),
    anAccount('Wiki', { status: 'revoked' }),
  ],
  webAccountGrants: [grant('atlas', 'always'), grant('juno', 'deny')],
  webLoginRequests: [
    aLoginRequest('login'),
    aLoginRequest('ask', { kind: 'approval', accountId: 'forum', botId: 'iris' }),
  ],
};

export const webSessionReplies = (state: AppSnapshot): Replies => {
  const account = (accountId: string) => state.webAccounts.find(({ id }) => id === accountId)!;
  const request = (requestId: string, status: WebLoginRequest['status']) => ({
    ...state.webLoginRequests.find(({ id }) => id === requestId)!,
    status,
  });
  return {
    'web:accounts': () => ({
      accounts: state.webAccounts,
      grants: state.webAccountGrants,
      guards: defaultWebSessionGuards(),
      ready: true,
    }),
    'web:loginRequests': () => ({ requests: state.webLoginRequests }),
    'web:accountCreate': (input) => ({ account: anAccount(input.label, input) }),
    'web:accountUpdate': ({ accountId, patch }) => ({ account: WebAccount.parse({ ...account(accountId), ...patch }) }),
    'web:accountDelete': ({ accountId }) => ({ accountId, wiped: true, grants: 0, loginRequests: 0, panesClosed: 0 }),
    'web:accountOpen': ({ requestId }) => ({
      paneId: 'account',
      request: requestId ? request(requestId, 'browser_open') : null,
    }),
    'web:accountCheck': ({ accountId }) => ({
      account: account(accountId),
      probe: WebSessionProbe.parse({
        accountId,
        finalUrl: `${account(accountId).site}/home`,
        title: 'Home',
        text: 'Welcome back, <b>Ana</b>.\nYou have 3 new messages.',
        checkedAt: Date.now(),
      }),
    }),
    'web:loginConfirm': ({ requestId }) => {
      const confirmed = request(requestId, 'confirmed');
      return { request: confirmed, account: { ...account(confirmed.accountId), status: 'active' } };
    },
    'web:loginCancel': ({ requestId }) => ({ request: request(requestId, 'canceled') }),
    'web:approve': ({ botId }) => ({ grant: grant(botId, 'always') }),
    'web:grantRevoke': { revoked: true },
  };
};
