import type { ChannelsOf, Handlers } from '@halvek/shared/ipc/channels/index';
import type { AppState } from '../state/index.ts';
import type { WebSessionService } from './service.ts';

export const webHandlers = (
  state: Pick<AppState, 'web'>,
  web: () => Promise<WebSessionService>,
  isReady: () => boolean,
) =>
  ({
    'web:accounts': () => ({ ...state.web.webAccountsView(), ready: isReady() }),
    'web:accountCreate': async (input) => ({
      account: (await web()).accounts.create(input, { kind: 'user', botId: null }),
    }),
    'web:accountUpdate': async ({ accountId, patch }) => {
      const { accounts, logins } = await web();
      const account = accounts.update(accountId, patch);
      return { account: patch.status === 'active' ? await logins.noteSignIn(accountId) : account };
    },
    'web:accountDelete': async ({ accountId }) => (await web()).deleteAccount(accountId),
    'web:accountOpen': async (input) => (await web()).logins.open(input),
    'web:accountCheck': async ({ accountId }) => (await web()).accounts.check(accountId),
    'web:loginRequests': (filter) => ({ requests: state.web.listWebLoginRequests(filter) }),
    'web:loginConfirm': async ({ requestId }) => (await web()).logins.confirm(requestId, 'user'),
    'web:loginCancel': async ({ requestId }) => ({ request: (await web()).logins.cancel(requestId) }),
    'web:approve': async ({ botId, accountId, decision }) => ({
      grant: (await web()).decideApproval(botId, accountId, decision),
    }),
    'web:grantSet': async ({ botId, accountId, mode }) => ({ grant: (await web()).setGrant(botId, accountId, mode) }),
    'web:grantRevoke': async ({ botId, accountId }) => ({ revoked: (await web()).revokeGrant(botId, accountId) }),
  }) satisfies Handlers<ChannelsOf<'web'>>;
