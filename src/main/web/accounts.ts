import {
  isSameWebOrigin,
  isWebUrl,
  type WebAccount,
  type WebAccountCreateInput,
  type WebAccountCreator,
  type WebAccountUpdateInput,
  webOriginOf,
} from '@halvek/shared/domain/web/account';
import { WEB_ERROR_CODES as CODES } from '@halvek/shared/domain/web/guards';
import { WebSessionProbe } from '@halvek/shared/domain/web/page';
import { namesLocalHost } from '../../runtime/localFiles.ts';
import { WebSessionError } from '../state/core/errors.ts';
import type { AppState } from '../state/index.ts';
import type { WebAccess } from './access.ts';
import type { EmbeddedWebBrowser } from './browser/embedded.ts';

export interface WebContext {
  state: Pick<AppState, 'bots' | 'get' | 'web'>;
  browser: EmbeddedWebBrowser;
  access: WebAccess;
}

/** The address to load. Where it leads a bot, `SiteWatch` looks; the person may well sign in by another site. */
export const pinToSite = (url: string, site: string, field: string): string => {
  if (!isWebUrl(url))
    throw new WebSessionError(CODES.INVALID_ORIGIN, `"${url}" is not an http(s) address Evu can open (${field}).`);
  if (!isSameWebOrigin(url, site))
    throw new WebSessionError(CODES.ORIGIN_MISMATCH, `${field} must be on ${site} — "${url}" is a different site.`);
  return new URL(url.trim()).href;
};

const siteOf = (typed: string): string => {
  const site = webOriginOf(typed);
  if (site && !namesLocalHost(site)) return site;
  throw new WebSessionError(CODES.INVALID_ORIGIN, `"${typed}" is not an http(s) site address.`);
};

const pinned = <T extends WebAccountUpdateInput>(input: T, site: string): T => ({
  ...input,
  ...(input.loginUrl !== undefined && { loginUrl: pinToSite(input.loginUrl, site, 'loginUrl') }),
  ...(input.probeUrl !== undefined && { probeUrl: pinToSite(input.probeUrl, site, 'probeUrl') }),
});

export type WebAccounts = ReturnType<typeof webAccounts>;

/** No code here judges whether a page is signed in: a person or a bot does, from what a probe has seen. */
export const webAccounts = ({ state, browser, access }: WebContext) => {
  /** Where the account's own page leads to tells whether it is signed in. Any other is `asked` for by a bot. */
  const probe = (account: WebAccount, asked?: string, url = asked ?? account.probeUrl): Promise<WebSessionProbe> =>
    access.exclusive(account.id, async () => {
      try {
        return WebSessionProbe.parse({
          ...(await browser.read(account.id, url, asked === undefined ? undefined : account.site)),
          accountId: account.id,
          checkedAt: Date.now(),
        });
      } catch (error) {
        if (error instanceof WebSessionError) throw error;
        throw new WebSessionError(CODES.NAVIGATION_FAILED, `Could not reach ${url}: ${(error as Error).message}`);
      }
    });

  const touch = (accountId: string) => state.web.touchWebAccount(accountId, { lastUsedAt: Date.now() });

  const announceCheck = (
    { id: accountId, status, durability }: WebAccount,
    { finalUrl, title }: Pick<WebSessionProbe, 'finalUrl' | 'title'>,
  ) =>
    state.web.pushWebSessionEvent({
      type: 'account.checked',
      accountId,
      status,
      durability,
      finalUrl,
      title,
      at: Date.now(),
    });

  return {
    probe,
    touch,
    announceCheck,

    create(input: WebAccountCreateInput, createdBy: WebAccountCreator): WebAccount {
      access.requireEnabled();
      const site = siteOf(input.site);
      return state.web.createWebAccount(pinned(input, site), createdBy);
    },

    update(accountId: string, patch: WebAccountUpdateInput): WebAccount {
      access.requireEnabled();
      const { site } = access.requireAccount(accountId);
      return state.web.updateWebAccount(accountId, pinned(patch, site));
    },

    /** The person says that they are in. A login that ends with the app is not told as one that lasts. */
    async noteSignIn(accountId: string): Promise<WebAccount> {
      await browser.flush(accountId, 'a sign-in');
      const durability = await browser.durability(access.requireAccount(accountId));
      access.requireAccount(accountId);
      return state.web.touchWebAccount(accountId, { durability, lastLoginAt: Date.now() });
    },

    async check(accountId: string) {
      access.requireEnabled();
      const seen = await probe(access.requireAccount(accountId));
      const account = touch(accountId);
      announceCheck(account, seen);
      return { account, probe: seen };
    },
  };
};
