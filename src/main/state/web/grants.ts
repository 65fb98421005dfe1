import type { StateContext } from '../core/context.ts';
import type { WebAccountGrants } from './index.ts';

export const webAccountGrants = ({ state, store, now }: StateContext<'web'>): WebAccountGrants => {
  const { snapshot } = store;

  return {
    webAccountGrant: (botId, accountId) =>
      snapshot.webAccountGrants.find((grant) => grant.botId === botId && grant.accountId === accountId) ?? null,

    upsertWebAccountGrant(botId, accountId, mode) {
      state.web.requireWebAccount(accountId);
      const at = now();
      let grant = state.web.webAccountGrant(botId, accountId);
      if (grant) Object.assign(grant, { mode, updatedAt: at });
      else {
        grant = { botId, accountId, mode, createdAt: at, updatedAt: at };
        snapshot.webAccountGrants.push(grant);
      }
      state.web.pushWebAccounts();
      return grant;
    },

    revokeWebAccountGrant(botId, accountId) {
      const grant = state.web.webAccountGrant(botId, accountId);
      if (!grant) return false;
      snapshot.webAccountGrants = snapshot.webAccountGrants.filter((other) => other !== grant);
      state.web.pushWebAccounts();
      return true;
    },

    decideWebApproval(botId, accountId, decision) {
      if (decision !== 'once') return state.web.upsertWebAccountGrant(botId, accountId, decision);
      state.web.requireWebAccount(accountId);
      return null;
    },
  };
};
