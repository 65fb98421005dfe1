import { type WebApprovalDecision, type WebGrantMode, webPartitionFor } from '@halvek/shared/domain/web/account';
import type { AppState } from '../state/index.ts';
import { WebAccess } from './access.ts';
import { webAccounts } from './accounts.ts';
import { EmbeddedWebBrowser, type WebBrowserHost } from './browser/embedded.ts';
import { webLogins } from './logins.ts';
import { webSessionToolPort } from './toolPort.ts';

interface WebSessionHost extends WebBrowserHost {
  /** Closes what else has the account's profile open: a recording. */
  leaveAccount?: (accountId: string) => Promise<void>;
}

export type WebSessionService = ReturnType<typeof createWebSessionService>;

/**
 * The person's accounts at other sites. No credential passes through here: they type it into the site's own form, and
 * what remains is the account's browser profile.
 */
export const createWebSessionService = (
  state: Pick<AppState, 'bots' | 'get' | 'panes' | 'web'>,
  host: WebSessionHost,
) => {
  const [browser, access] = [new EmbeddedWebBrowser(state, host), new WebAccess(state)];
  const context = { state, browser, access };
  const accounts = webAccounts(context);
  const logins = webLogins(context, accounts);

  const failed = (what: string) => (error: Error) => {
    console.warn(`[web-sessions] ${what}: ${error.message}`);
    return false;
  };

  const setGrant = (botId: string, accountId: string, mode: WebGrantMode) => {
    access.requireEnabled();
    const { label } = access.requireAccount(accountId);
    const grant = state.web.upsertWebAccountGrant(botId, accountId, mode);
    if (mode === 'deny') {
      access.dropOnceGrant(botId, accountId);
      logins.cancelAll(logins.openRequests(accountId, botId), 'user');
      console.info(`[web-sessions] ${botId} denied on ${label}`);
    }
    return grant;
  };

  return {
    accounts,
    logins,
    /** What bots can do. */
    tools: webSessionToolPort(context, accounts, logins),
    setGrant,

    decideApproval(botId: string, accountId: string, decision: WebApprovalDecision) {
      if (decision !== 'once') return setGrant(botId, accountId, decision);
      access.requireEnabled();
      access.requireAccount(accountId);
      access.grantOnce(botId, accountId, logins.openRequests(accountId, botId)[0]?.runId);
      return null;
    },

    revokeGrant(botId: string, accountId: string): boolean {
      access.requireEnabled();
      access.dropOnceGrant(botId, accountId);
      return state.web.revokeWebAccountGrant(botId, accountId);
    },

    /** Also while the feature is switched off. Nothing may use the profile any more when it is wiped. */
    async deleteAccount(accountId: string) {
      access.requireAccount(accountId);
      access.refuseFromNow(accountId);
      await Promise.all([browser.release(accountId), host.leaveAccount?.(accountId)]);
      let panesClosed = 0;
      for (const paneId of browser.panesOf(accountId)) {
        if (await state.panes.closePane(paneId).catch(failed(`could not close pane ${paneId}`))) panesClosed += 1;
      }
      logins.cancelAll(logins.openRequests(accountId), 'system');
      const wiped = await browser.wipe(accountId).catch(failed(`wipe of ${webPartitionFor(accountId)} failed`));
      const removed = state.web.deleteWebAccount(accountId);
      state.web.pushWebSessionEvent({ type: 'account.revoked', accountId, wiped, at: Date.now() });
      return { ...removed, wiped, panesClosed };
    },

    shutdown(): void {
      logins.shutdown();
      browser.shutdown();
    },
  };
};
