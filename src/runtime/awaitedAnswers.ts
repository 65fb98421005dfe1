import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';

/** A long poll may differ from the one before in its query. */
const withoutQuery = (request: string) => request.replace(/[?#].*/s, '');

/**
 * Whether a page still waits for what it has asked its server for since an agent's last step. What was being asked before, and
 * is asked again, is for nobody's step: a long poll never ends. Nor is what the page reads again once it was answered. Event
 * streams, beacons and sockets are of other types.
 */
export class AwaitedAnswers {
  readonly #session: Promise<Session>;
  /** The requests without an answer. */
  readonly #open = new Map<string, string>();
  readonly #awaited = new Set<string>();
  #asked = new Set<string>();
  #isHeard = false;

  constructor(session: Promise<Session>, pageId: string) {
    this.#session = session.then((page) => {
      page.on('Network.requestWillBeSent', ({ requestId, type, frameId, request: { method, url } }) => {
        if (!this.#isHeard) return;
        const request = `${method} ${url}`;
        this.#open.set(requestId, request);
        const mayShow = type === 'Document' ? frameId === pageId : type === 'Fetch' || type === 'XHR';
        const isPoll = this.#asked.has(request) || this.#asked.has(withoutQuery(request));
        if (mayShow && !isPoll) this.#awaited.add(requestId);
      });
      page.on('Network.responseReceived', ({ requestId, type, response }) => {
        const request = this.#open.get(requestId);
        if (request?.startsWith('GET ')) this.#asked.add(request);
        else if (!request && type !== 'Document') this.#asked.add(withoutQuery(`GET ${response.url}`)); // from before `begin`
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
    this.#asked = new Set(Array.from(this.#open.values(), withoutQuery));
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
