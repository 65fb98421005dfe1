import { setTimeout as wait } from 'node:timers/promises';
import { ignoreGone } from './commandError.ts';
import type { Session } from './connection.ts';
import type { DialogGuard } from './dialogGuard.ts';
import type { Downloads } from './downloads.ts';
import { follow } from './follow.ts';
import type { ForeignFrames, Spot } from './foreignFrames.ts';
import type { Frame, Ready } from './frame.ts';
import { type PageHands, STUCK_MS } from './hands.ts';
import { AGENTS_KEY, AGENTS_TWIST, keyNumberOf, keys } from './keyboard.ts';
import { pageCall } from './pageScripts.ts';

/**
 * How long we hold the mouse down, as a hand does: many a page takes over a field's text a moment after the field is left, and
 * must have it before the button acts.
 */
export const HELD_MS = 60;
/** Those who ask for a click or key wait longer only before it begins. */
const KEYBOARD_WAIT_MS = 10_000;

export class PersonTypesBesideError extends Error {
  constructor() {
    super('The user is typing in this window, so nothing was clicked or typed. Try again later.');
  }
}

interface Parts {
  /** Throws when the page has crashed: it would never answer. */
  page: () => Session;
  frame: Frame;
  frames: ForeignFrames;
  dialogs: DialogGuard;
  downloads: Downloads;
  hands: PageHands;
  /** A script in a world of the page. */
  run: (script: string, world: string) => Promise<unknown>;
}

/** An agent's clicks and keys in a page, with the person beside it. */
export class AgentsHand {
  readonly #parts: Parts;
  /** When our last click has let the mouse go. */
  #released: Promise<void> = Promise.resolve();

  constructor(parts: Parts) {
    this.#parts = parts;
  }

  /**
   * A page can stall when the pointer arrives: `leaving` is called right before the click goes out, and can keep it from
   * coming after its time. Or it shows something else there: `arrived` can look, and throw. With a `count` of 2, it is the
   * second one of a double click, and the page hears no other click.
   */
  async click(x: number, y: number, leaving?: () => void, arrived?: () => Promise<void>, count = 1): Promise<void> {
    const [before, { promise, resolve: release }] = [this.#released, Promise.withResolvers<void>()];
    this.#released = promise;
    await Promise.race([before, wait(STUCK_MS, undefined, { ref: false })]);
    return this.#click(x, y, count, leaving, arrived).finally(release);
  }

  async #click(
    x: number,
    y: number,
    clickCount: number,
    leaving?: () => void,
    arrived?: () => Promise<void>,
  ): Promise<void> {
    let spot: Spot;
    let spotNow: () => Promise<Spot>;
    const aim = async () => {
      const moved = await this.#spotAt(x, y);
      this.#parts.downloads.hand = 'agent'; // many a page begins something as soon as the pointer is there
      const pointer = moved.session.send('Input.dispatchMouseEvent', { type: 'mouseMoved', x: moved.x, y: moved.y });
      // It comes with the page's next picture. A page out of sight may draw none: there it comes with the press.
      await Promise.race([pointer, wait(STUCK_MS, undefined, { ref: false })]);
      const ready = await this.#parts.frames.keepFocus(false);
      spot = await this.#spotAt(x, y);
      spotNow = await follow(spot).catch(() => async () => spot); // nothing with a place is there
      await arrived?.(); // last, as the page goes on meanwhile
      return ready;
    };
    const mouse = (type: 'mousePressed' | 'mouseReleased', more?: object) => {
      const { session, ...at } = spot;
      return session.send('Input.dispatchMouseEvent', { type, ...at, button: 'left', clickCount, ...more });
    };
    await this.#press(async () => {
      leaving?.();
      await mouse('mousePressed', { twist: AGENTS_TWIST });
    }, aim);
    await this.pause(HELD_MS);
    spot = await spotNow!().catch(() => spot); // it has gone, or the page
    await this.#parts.dialogs.press(() => mouse('mouseReleased').catch(ignoreGone)); // the press has taken its frame away
  }

  /** For so long, the page goes on by itself: its own clock tells, as it may be busy. */
  async pause(ms: number): Promise<void> {
    const passed = this.#parts.run(`new Promise((passed) => setTimeout(passed, ${ms}))`, 'app').catch(ignoreGone);
    await Promise.race([passed, wait(STUCK_MS, undefined, { ref: false })]);
  }

  /** Settles when what was scrolled has come to rest. */
  async wheel(x: number, y: number, deltaY: number): Promise<void> {
    const { session, ...at } = await this.#spotAt(x, y);
    this.#parts.downloads.hand = 'agent';
    await session.send('Input.dispatchMouseEvent', { type: 'mouseWheel', ...at, deltaX: 0, deltaY });
    await this.#parts.run(pageCall('scrolling', 'untilStill'), 'app').catch(ignoreGone);
  }

  /** `leaving`: as with a click. */
  async press(key: keyof typeof keys, leaving?: () => void): Promise<void> {
    const event = { code: key, key, ...keys[key], ...AGENTS_KEY };
    await this.#press(
      async () => {
        leaving?.();
        await this.#parts.page().send('Input.dispatchKeyEvent', { type: 'keyDown', ...event });
        const up = this.#parts.page().send('Input.dispatchKeyEvent', { type: 'keyUp', ...event, text: undefined });
        await up.catch(ignoreGone); // the key has closed the window
      },
      async () => this.#parts.page() && this.#parts.frames.keepFocus(true),
    );
  }

  /** Text as from an input method: without key events. `leaving`: as with a click. */
  async insertText(text: string, leaving?: () => void): Promise<void> {
    const insert = () => {
      leaving?.();
      this.#parts.hands.isInserting = true;
      return this.#parts.page().send('Input.insertText', { text });
    };
    const aim = async () => this.#parts.page() && this.#parts.frames.keepFocus(true);
    await this.#press(insert, aim).finally(() => (this.#parts.hands.isInserting = false));
  }

  /**
   * Key by key, in the field that `Hands` was told to aim at: elsewhere no key arrives. In a list they go to the option that
   * begins so; Enter takes that. `leaving`: as with a click. `arrived` is called when the page has handled them.
   */
  async typeKeys(text: string, leaving?: () => void, arrived?: () => void): Promise<void> {
    const types = (key: string) => {
      const event = { ...AGENTS_KEY, key, windowsVirtualKeyCode: keyNumberOf(key) };
      return [
        this.#parts.page().send('Input.dispatchKeyEvent', { type: 'keyDown', ...event, text: key }),
        this.#parts.page().send('Input.dispatchKeyEvent', { type: 'keyUp', ...event }),
      ];
    };
    // All at once: the browser decides where a key goes when it is sent.
    await this.#press(async () => {
      leaving?.();
      await Promise.all(Array.from(text).flatMap(types));
      arrived?.();
    });
  }

  /** While the person types elsewhere in the window, the step waits for them, and `aim` is done anew after that. */
  async #press(step: () => Promise<unknown>, aim?: () => Promise<Ready | undefined>): Promise<void> {
    const end = performance.now() + KEYBOARD_WAIT_MS;
    for (let isDone = false; !isDone;) {
      const ready = await aim?.();
      this.#parts.downloads.hand = 'agent';
      await this.#parts.dialogs.press(async () => {
        isDone = await this.#parts.frame.withKeyboard(step, ready);
      });
      if (!isDone && !(await this.#parts.frame.untilKeyboardRests(end))) throw new PersonTypesBesideError();
    }
  }

  async #spotAt(x: number, y: number): Promise<Spot> {
    return this.#parts.page() && this.#parts.frames.spotAt(x, y);
  }
}
