import { setTimeout as wait } from 'node:timers/promises';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';
import { AGENTS_TWIST } from './keyboard.ts';
import type { StrayKey } from './page/contract.ts';
import { pageFolder } from './pageFolder.ts';
import { sentTexts } from './sentTexts.ts';

/** The world of the page's scripts that know whose hands are on it, see `page/hands/watch.ts`. */
export const HANDS_WORLD = 'hands';
const { pageFunction } = pageFolder(new URL('page/hands/', import.meta.url));
/** Shared with other scripts of ours that look at pages. */
export const PAGE_TREE = pageFunction('tree');
/** An expression whose value is the `Drawn` of `page/hands/drawn.ts`. */
export const DRAWN_PAGE = `${pageFunction('drawn')}(${PAGE_TREE}())`;
const PARTS = ['tree', 'fields', 'drafts', 'botTexts', 'aim', 'frames', 'keys', 'leaving'];
const watchScript = () =>
  `${pageFunction('watch')}(${AGENTS_TWIST}, { ${PARTS.map((part) => `${part}: ${pageFunction(part)}`).join()} })`;

export type Writer = 'agent' | 'person';

/** A page that is only busy answers by then. */
export const STUCK_MS = 3000;

/** How a document tells of a key that is for a frame of another site. */
const STRAY = 'stray ';

interface Listener {
  typed(isEnter: boolean): void;
  clicked(): void;
  takenOver(): void;
  /** The page asks not to be left by a link. It stays until it is told to `leave`. */
  objects(): void;
  /** They leave the page, and a text of theirs would not come back with it. */
  costsText(): void;
  written(by: Writer): void;
  usedFrame(how: 'text' | 'press', place: number, count: number): void;
  /** A call of `Hands` for the page's own document. */
  tell(call: string): Promise<unknown>;
  refocus(frame: Session, objectId: string): Promise<boolean>;
  press(key: StrayKey): Promise<unknown>;
}

/** Hears from a page, and from each frame of another site in it, whose hands are there. */
export class PageHands {
  /** Text of ours goes to a frame that can't tell it from the person's. */
  isInserting = false;
  /** The documents of the page and its frames in which the person was at a field, and whether they have changed it. */
  readonly #usedByPerson = new Map<Session, Map<number, boolean>>();
  /** Hear what is sent. They begin as the person comes to a field: after a quick letter and click it would be too late. */
  readonly #requests = new Map<Session, ReturnType<typeof sentTexts>>();
  readonly #heard = new Set<Session>();
  readonly #listener: Listener;
  /** Where in a frame of another site the person was last. */
  #away: { frame: Session; contextId: number } | undefined;
  /** The page's own document knows that they are there now. */
  #isAwayKnown = false;
  #brought: Promise<unknown> = Promise.resolve();
  #strays = 0;

  constructor(listener: Listener) {
    this.#listener = listener;
  }

  watch(frame: Session, isForeign: boolean): Promise<unknown> {
    const requests = sentTexts(frame, ({ text, mayBeCopy }) => {
      void this.ask(`noteSent(${JSON.stringify(text)}, ${mayBeCopy})`, { ifWritten: true });
    });
    this.#requests.set(frame, requests);
    frame.on('detached', () => this.#requests.delete(frame));
    frame.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== 'touched') return;
      if (payload.startsWith(STRAY)) return this.#bring(JSON.parse(payload.slice(STRAY.length)));
      if (!isForeign) this.#isAwayKnown = false;
      const inFrame = /^(text|press) in frame (-?\d+) of (\d+)$/.exec(payload);
      if (inFrame)
        return this.#listener.usedFrame(inFrame[1] as 'text' | 'press', Number(inFrame[2]), Number(inFrame[3]));
      if (payload === 'key' || payload === 'enter') {
        this.#note(frame, executionContextId, false);
        if (isForeign) this.#noteAway(frame, executionContextId);
        return this.#listener.typed(payload === 'enter');
      }
      if (payload === 'click') return this.#listener.clicked();
      if (payload === 'taken over') return this.#listener.takenOver();
      if (payload === 'objects') return this.#listener.objects();
      if (payload === 'costs text') return this.#listener.costsText();
      const by: Writer = payload === 'person' && !this.isInserting ? 'person' : 'agent';
      if (by === 'person') this.#note(frame, executionContextId, true);
      this.#listener.written(by);
    });
    return Promise.all([
      frame.send('Runtime.enable'), // first: a document that is there already gets no binding otherwise
      frame.send('Runtime.addBinding', { name: 'touched', executionContextName: HANDS_WORLD }),
      frame.send('Page.addScriptToEvaluateOnNewDocument', {
        source: watchScript(),
        worldName: HANDS_WORLD,
        runImmediately: true, // also in the empty document that a view begins with
      }),
    ]);
  }

  /** The page shows another document. */
  forget(): void {
    for (const frame of this.#heard) this.#requests.get(frame)?.stop();
    this.#heard.clear();
    this.#usedByPerson.clear();
    this.#away = undefined;
    this.#isAwayKnown = false;
  }

  #noteAway(frame: Session, contextId: number): void {
    this.#away = { frame, contextId };
    if (this.#isAwayKnown) return;
    this.#isAwayKnown = true;
    this.#listener.tell('noteAway()').catch(ignoreGone);
  }

  /** One after the other, as they were pressed. */
  #bring(key: StrayKey | null): void {
    if (!this.#away) return;
    const { frame, contextId } = this.#away;
    const refocus = async () => {
      const { result } = await frame.send('Runtime.evaluate', { expression: 'evuHands.comeBack()', contextId });
      return result.objectId !== undefined && this.#listener.refocus(frame, result.objectId);
    };
    const bring = async () => {
      const isBack = await refocus().catch(ignoreGone);
      if (!isBack) await this.#listener.tell('release()'); // the frame has gone, or a dialog lies over it
      if (key) await this.#listener.press(key);
    };
    this.#strays++;
    this.#brought = this.#brought
      .then(bring)
      .catch(ignoreGone)
      .then(() => --this.#strays === 0 && frame.evaluate('evuHands.release()', contextId))
      .catch(ignoreGone);
  }

  #note(frame: Session, contextId: number, hasWritten: boolean): void {
    const documents = this.#usedByPerson.get(frame) ?? new Map<number, boolean>();
    this.#usedByPerson.set(frame, documents.set(contextId, hasWritten || documents.get(contextId) === true));
    if (this.#heard.has(frame)) return;
    // Any frame can send the text, as a page does for its editor.
    for (const [each, requests] of this.#requests) {
      if (!this.#heard.has(each)) requests.start();
      this.#heard.add(each);
    }
  }

  /** Asks the page and its frames, as far as the person was at a field there. Undefined when one is too busy to tell. */
  ask(call: string, { ifWritten = false, more = [] as Promise<unknown>[] } = {}): Promise<unknown[] | undefined> {
    const answers = [...this.#usedByPerson].flatMap(([session, documents]) =>
      [...documents].flatMap(
        ([id, hasWritten]) =>
          ifWritten && !hasWritten ? [] : session.evaluate(`evuHands.${call}`, id).catch(() => {}), // a frame that has gone
      ),
    );
    return Promise.race([Promise.all([...answers, ...more]), wait(STUCK_MS, undefined, { ref: false })]);
  }
}
