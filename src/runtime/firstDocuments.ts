import { setTimeout as wait } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import { ignoreGone } from './commandError.ts';
import type { Connection, Session } from './connection.ts';
import { nothing } from './uiServer.ts';

type Paused = Protocol.Fetch.RequestPausedEvent;
type Decide = (paused: Paused, by: Session) => unknown;

/** A new window is known to the browser some milliseconds after its element. */
const TRIES = 200;
const PAUSE_MS = 10;

/** The browser can ask for it by https instead. */
const bare = (address: string) => address.replace(/^https?:/, '');

/**
 * The browser loads some of the windows that pages open before anybody can take them. So their first documents are held back
 * here, until the rules of the page that has opened them can decide.
 */
class FirstDocuments {
  readonly #browser: Session;
  /** The windows that nobody has taken yet, and elements of ours that are still empty. */
  readonly #new = new Map<string, { paused?: Paused; decide?: Decide; isTaken?: boolean }>();

  constructor(browser: Session) {
    this.#browser = browser;
    browser.on('Target.targetCreated', ({ targetInfo: { type, targetId } }) => {
      if (type === 'other') this.#new.set(targetId, {});
    });
    browser.on('Target.targetDestroyed', ({ targetId }) => this.#new.delete(targetId));
    browser.on('Fetch.requestPaused', (paused) => this.#hold(paused));
    browser.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }).catch(ignoreGone);
  }

  #hold(paused: Paused): void {
    const { requestId, frameId, request } = paused;
    const found = this.#new.get(frameId);
    if (request.url === nothing) this.#new.delete(frameId);
    else if (found?.decide) return void found.decide(paused, this.#browser);
    else if (found) return void (found.paused = paused);
    this.#browser.send('Fetch.continueRequest', { requestId }).catch(ignoreGone);
  }

  /**
   * The window that this page has opened with that address and that has just got an element. Undefined when it is closed
   * already.
   */
  async windowOf(opener: string, address: string): Promise<Protocol.Target.TargetInfo | undefined> {
    const isOpen = () => this.#new.values().some(({ isTaken }) => !isTaken);
    for (let tries = 0; tries < TRIES && isOpen(); tries++) {
      const { targetInfos } = await this.#browser.send('Target.getTargets');
      const found = targetInfos.find(({ type, targetId, openerId, url }) => {
        const known = this.#new.get(targetId);
        if (type !== 'webview' || !known || known.isTaken) return false;
        // What is opened with Ctrl held or as `noopener` names no opener.
        return openerId ? openerId === opener : bare(url) === bare(address);
      });
      if (!found) {
        await wait(PAUSE_MS);
        continue;
      }
      this.#new.get(found.targetId)!.isTaken = true;
      return found;
    }
    return undefined;
  }

  /** From now on, until the window shows a document. */
  decideBy(window: string, decide: Decide): void {
    const found = this.#new.get(window);
    if (!found) return;
    found.decide = decide;
    if (found.paused) decide(found.paused, this.#browser);
  }

  shown(window: string): void {
    this.#new.delete(window);
  }
}

const known = new WeakMap<Connection, FirstDocuments>();

export const firstDocuments = (connection: Connection): FirstDocuments => {
  const found = known.get(connection) ?? new FirstDocuments(connection.browser);
  known.set(connection, found);
  return found;
};
