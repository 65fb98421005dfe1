/** Sites that the app serves itself, for pages that it does not trust: they reach their own site, and nothing else. */
import { randomBytes, timingSafeEqual } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';
import { firstOf } from './firstOf.ts';
import { pageCall } from './pageScripts.ts';
import type { View, ViewOptions } from './view.ts';

/** The browser is told to ask our server for all names below this one. */
export const OWN_SITES = '.plugin.localhost';
const COOKIE = 'evu-site';
const DENIED = ['clipboard-read', 'clipboard-write', 'notifications'];

export const siteOrigin = (name: string) => `http://${name}${OWN_SITES}`;

export interface Site {
  /** Made of lower-case letters, digits and hyphens. */
  name: string;
  profile: string;
  /** Gets only the requests of the site's own views. Its content security policy is its own business. */
  answer: (request: IncomingMessage, response: ServerResponse) => void;
}

export interface SiteView {
  view: View;
  /** Loads a path of the site, in place of `view.load`. */
  load(path: string): Promise<void>;
  /** Deletes all that the site has stored. */
  wipe(): Promise<void>;
  /** Settles when the page is gone. */
  close(): Promise<void>;
}

const hasCookie = ({ headers }: IncomingMessage, secret: string): boolean => {
  const expected = Buffer.from(`${COOKIE}=${secret}`);
  const given = (headers.cookie ?? '').split('; ').map((cookie) => Buffer.from(cookie));
  return given.some((cookie) => cookie.length === expected.length && timingSafeEqual(cookie, expected));
};

export class OwnSites {
  /** By origin. Only a site's own views have its secret: browser panes and other programs get nothing. */
  readonly #sites = new Map<string, { answer: Site['answer']; secret: string }>();

  /** False when the request is for none of these sites. */
  answer(request: IncomingMessage, response: ServerResponse): boolean {
    const { host } = request.headers;
    if (!host?.replace(/:\d+$/, '').endsWith(OWN_SITES)) return false;
    // Closes what no content security policy does: WebRTC and preconnects. The site's own redirects need the parameter.
    response.setHeader('Connection-Allowlist', '(response-origin);redirects=allow');
    const site = this.#sites.get(`http://${host}`);
    // A service worker could make pages without any of these headers.
    if (site && hasCookie(request, site.secret) && !request.headers['service-worker']) site.answer(request, response);
    else response.writeHead(403).end();
    return true;
  }

  async addView(
    { name, profile, answer }: Site,
    browser: Session,
    add: (options: ViewOptions) => Promise<View>,
  ): Promise<SiteView> {
    const origin = siteOrigin(name);
    const root = `${origin}/`;
    const secret = this.#sites.get(origin)?.secret ?? randomBytes(24).toString('hex');
    this.#sites.set(origin, { answer, secret });
    await Promise.all(
      DENIED.map((denied) =>
        browser.send('Browser.setPermission', { permission: { name: denied }, setting: 'denied', origin }),
      ),
    );

    const view = await add({ profile, allowNavigation: ({ url }) => url.startsWith(root), opensNoDialogs: true });
    view.on('question', () => {
      if (view.question) view.answer(view.question.id, false).catch(ignoreGone); // nobody else would
    });
    const page = await view.debug();
    const source = pageCall('navigation', 'stayAt', root);
    await page.send('Page.enable');
    await page.send('Page.addScriptToEvaluateOnNewDocument', { source, worldName: 'site' });
    return {
      view,
      async load(path) {
        await view.endIfStuck();
        const letIn = () => page.send('Network.setCookie', { url: root, name: COOKIE, value: secret, httpOnly: true });
        await letIn().catch(letIn); // our session hears of a crash after the view's, and then refuses what was asked
        await view.load(origin + path);
      },
      async wipe() {
        await view.profile.clear();
        await page.send('Storage.clearDataForOrigin', { origin, storageTypes: 'all' }); // Cache Storage is left till now
      },
      async close() {
        if (!view.closed) await Promise.all([firstOf(view, ['closed']), view.close()]);
      },
    };
  }
}
