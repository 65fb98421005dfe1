import { isWebUrl } from '@halvek/shared/domain/web/account';
import { ledAway } from './browser/refusals.ts';

const bare = (url: URL) => `${url.hostname.replace(/^www\./, '')}:${url.port}`;

/** Whether the site leads to itself there: many move to `https`, or from one to the other with or without `www`. */
const isWithin = (url: string, site: string): boolean => bare(new URL(url)) === bare(new URL(site));

/**
 * Looks where an address of the account's site leads that a bot has chosen. Many sites have some that lead anywhere, and
 * what the bot has read could leave in the address. The home page carries nothing, and may sign in by another site.
 */
export class SiteWatch {
  #hasLedAway = false;
  readonly #site: string;
  readonly #isHome: boolean;

  constructor(url: string, site: string) {
    this.#site = site;
    this.#isHome = new URL(url).href === new URL(site).href;
  }

  allows(url: string): boolean {
    if (this.#isHome || !isWebUrl(url) || isWithin(url, this.#site)) return true;
    this.#hasLedAway = true;
    return false;
  }

  /** What comes of opening the address. However that ends, the bot is told when it led away. */
  async within<T>(work: Promise<T>): Promise<T> {
    await Promise.allSettled([work]);
    if (this.#hasLedAway) throw ledAway(this.#site);
    return work;
  }
}
