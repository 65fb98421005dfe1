import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';

/** A poll differs from the one before in its query. */
const addressOf = (method: string, url: string) => `${method} ${url.replace(/[?#].*/s, '')}`;

/**
 * Whether a page still waits for what it has asked its server for since an agent's last step. What was being asked before, and
 * is asked again, is for nobody's step: a long poll never ends. Event streams, beacons and sockets are of other types.
 */
export class AwaitedAnswers {
  readonly #session: Promise<Session>;
  /** The requests without an answer, and their addresses. */
  readonly #open = new Map<string, string>();
  readonly #awaited = new Set<string>();
  #asked = new Set<string>();
  #isHeard = false;

  constructor(session: Promise<Session>, pageId: string) {
    this.#session = session.then((page) => {
      page.on('Network.requestWillBeSent', ({ requestId, type, frameId, request: { method, url } }) => {
        if (!this.#isHeard) return;
        const address = addressOf(method, url);
        this.#open.set(requestId, address);
        const mayShow = type === 'Document' ? frameId === pageId : type === 'Fetch' || type === 'XHR';
        if (mayShow && !this.#asked.has(address)) this.#awaited.add(requestId);
      });
      page.on('Network.responseReceived', ({ requestId, type, response }) => {
        // It was asked for before anybody listened.
        if (!this.#open.has(requestId) && type !== 'Document') this.#asked.add(addressOf('GET', response.url));
        this.#settle(requestId);
      });
      page.on('Network.loadingFailed', ({ requestId }) => this.#settle(requestId));
      return page;
    });
  }

  get isAny(): boolean {
    return this.#awaited.size > 0;
  }

  /** A step begins. */
  async begin(): Promise<void> {
    this.#awaited.clear();
    this.#asked = new Set(this.#open.values());
    if (this.#isHeard) return;
    this.#isHeard = true;
    const buffers = { maxTotalBufferSize: 0, maxResourceBufferSize: 0, maxPostDataSize: 1 };
    await (await this.#session).send('Network.enable', buffers);
  }

  /** The page shows another document, which is the answer. */
  forget(): void {
    if (!this.#isHeard) return;
    this.#isHeard = false;
    this.#open.clear();
    this.#awaited.clear();
    this.#session.then((page) => page.send('Network.disable')).catch(ignoreGone);
  }

  #settle(requestId: string): void {
    this.#open.delete(requestId);
    this.#awaited.delete(requestId);
  }
}
