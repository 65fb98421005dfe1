import { setTimeout as wait } from 'node:timers/promises';
import type { Session } from './connection.ts';
import { AGENTS_TWIST } from './keyboard.ts';
import { pageCall } from './pageScripts.ts';

/** The world of the page's scripts that know whose hands are on it, see `page/hands.ts`. */
export const HANDS_WORLD = 'hands';

export type Writer = 'agent' | 'person';

/** A page that is only busy answers by then. */
export const STUCK_MS = 3000;

interface Listener {
  typed(): void;
  clicked(): void;
  takenOver(): void;
  written(by: Writer): void;
  usedFrame(how: 'text' | 'press'): void;
}

/** Hears from a page, and from each frame of another site in it, whose hands are there. */
export class PageHands {
  /** Text of ours goes to a frame that can't tell it from the person's. */
  isInserting = false;
  /** The page, and frames in it, in which the person has typed. */
  readonly #writtenIn = new Map<Session, Set<number>>();
  readonly #listener: Listener;

  constructor(listener: Listener) {
    this.#listener = listener;
  }

  watch(frame: Session): Promise<unknown> {
    frame.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name !== 'touched') return;
      if (payload === 'text in a frame') return this.#listener.usedFrame('text');
      if (payload === 'press in a frame') return this.#listener.usedFrame('press');
      if (payload === 'key') return this.#listener.typed();
      if (payload === 'click') return this.#listener.clicked();
      if (payload === 'taken over') return this.#listener.takenOver();
      const by: Writer = payload === 'person' && !this.isInserting ? 'person' : 'agent';
      const contexts = this.#writtenIn.get(frame) ?? new Set();
      if (by === 'person') this.#writtenIn.set(frame, contexts.add(executionContextId));
      this.#listener.written(by);
    });
    return Promise.all([
      frame.send('Runtime.enable'), // first: a document that is there already gets no binding otherwise
      frame.send('Runtime.addBinding', { name: 'touched', executionContextName: HANDS_WORLD }),
      frame.send('Page.addScriptToEvaluateOnNewDocument', {
        source: pageCall('hands', 'watchHands', AGENTS_TWIST),
        worldName: HANDS_WORLD,
        runImmediately: true, // also in the empty document that a view begins with
      }),
    ]);
  }

  /** The page shows another document. */
  forget(): void {
    this.#writtenIn.clear();
  }

  /** Asks the page and its frames, as far as the person has typed there. Undefined when one is too busy to tell. */
  ask(call: string, more: Promise<unknown>[] = []): Promise<unknown[] | undefined> {
    const answers = [...this.#writtenIn].flatMap(
      ([session, contexts]) => [...contexts].map((id) => session.evaluate(`evuHands.${call}`, id).catch(() => {})), // a frame that has gone
    );
    return Promise.race([Promise.all([...answers, ...more]), wait(STUCK_MS, undefined, { ref: false })]);
  }
}
