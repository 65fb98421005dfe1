import type { Frame } from './frame.ts';

const FLUSH_DOMAIN = 'flush.invalid';

/** What all views of one name keep on the disk. */
export class Profile {
  readonly #frame: Frame;

  constructor(frame: Frame) {
    this.#frame = frame;
  }

  /** Without their values. */
  async cookies(): Promise<{ name: string; domain: string; session: boolean }[]> {
    const { cookies } = await this.#frame.page.send('Network.getAllCookies');
    return cookies
      .filter(({ domain }) => domain !== FLUSH_DOMAIN)
      .map(({ name, domain, session }) => ({ name, domain, session }));
  }

  /**
   * The browser writes cookies every 30 s, or once 512 have changed: these 600 bring the real ones to the disk in 40 ms,
   * where they outlive a crash.
   */
  async saveCookies(): Promise<void> {
    const expires = Date.now() / 1000 + 5;
    const cookies = Array.from({ length: 600 }, (_, i) => ({ name: `${i}`, value: '', domain: FLUSH_DOMAIN, expires }));
    await this.#frame.page.send('Network.setCookies', { cookies });
  }

  /** Deletes everything. */
  clear(): Promise<void> {
    return this.#frame.run(function () {
      return this.clearData(
        { since: 0 },
        { cache: true, cookies: true, fileSystems: true, indexedDB: true, localStorage: true },
      );
    });
  }
}
