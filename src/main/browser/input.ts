/** Clicks, keys and text as a person's hands make them, one at a time and visible. */
import { setTimeout as wait } from 'node:timers/promises';
import { cutText } from '@halvek/shared/values';
import { ignoreGone } from '../../runtime/commandError.ts';
import { HANDS_WORLD } from '../../runtime/hands.ts';
import type { BoxInFocus } from './page/contract.ts';
import type { Keys } from '../../runtime/page/contract.ts';
import { PersonTypesBesideError } from '../../runtime/agentsHand.ts';
import type { BrowserPane } from './pane.ts';
import { pageCall, pageFunction } from './pageScripts.ts';
import { say } from './texts.ts';

/** The dot needs 0.28 s to get there. */
const CURSOR_TRAVEL_MS = 300;
/** So many keys are sent before anyone can stop the typing. */
const TYPE_CHUNK = 32;
/** No text that a field writes its own way is longer. */
const FORMATTED_MAX = 40;
/**
 * Many a field writes an amount, a date or a number its own way after each key, and moves the cursor some time later: two
 * frames, or as soon as a script has an answer.
 */
export const KEY_PAUSE_MS = 40;
/** By the page's own clock. What is not drawn has no frames. */
const passed = (ms: number) => `new Promise((resolve) => setTimeout(resolve, ${ms}))`;
const untilFormatted = passed(KEY_PAUSE_MS);
const untilDrawn = `Promise.race([${passed(20)}, Promise.all([${passed(10)}, new Promise(requestAnimationFrame)])])`;

const focused = () => pageFunction('focus', 'focused');

export type Key = 'Enter' | 'Tab' | 'Escape' | 'Backspace';

interface TypeOptions {
  signal?: AbortSignal | undefined;
  /** After this time, a page that was frozen takes the text no more. */
  until?: number;
  /** The text is for a box of many lines. */
  manyLines?: boolean;
  /** It takes the place of all that stands there. */
  replaces?: boolean;
  /** The field for it is chosen, see `Hands`; else it is the one that has the focus now. */
  isAimed?: boolean;
  /** Told how many characters may be in the page. */
  onProgress?: (typed: number) => void;
}

export class TypingStoppedError extends Error {
  constructor(typed: number, why = '') {
    super(`${why}typing stopped after ${typed} characters`);
  }
}

const REFUSALS = {
  'focus-moved': 'The focus has moved to another field, so nothing was typed.',
  'not-taken': 'The text was handed to the page, which shows nothing of it.',
  'person-types':
    'The user has moved the focus, or has text there that is not sent, so no key was pressed and nothing typed. Click what it is for first.',
};

export class TypingRefusedError extends Error {
  readonly reason: keyof typeof REFUSALS;
  constructor(reason: TypingRefusedError['reason']) {
    super(REFUSALS[reason]);
    this.reason = reason;
  }
}

/** The page or the person has taken the focus away, or the page has gone. No key went elsewhere. */
export class TypingLostError extends Error {
  /** How many characters the field has taken; undefined when the page has gone with it. */
  readonly typed: number | undefined;
  constructor(typed: number | undefined, total: number) {
    super(
      typed === undefined
        ? `The page has gone elsewhere during the typing, so the end of the ${total} characters may be missing.`
        : `The focus has left the field, so typing stopped after ${typed} of ${total} characters.`,
    );
    this.typed = typed;
  }
}

export class PaneInput {
  readonly #pane: BrowserPane;
  #typing: Promise<unknown> = Promise.resolve();

  constructor(pane: BrowserPane) {
    this.#pane = pane;
  }

  /** When all text that was to be typed is in the page, or never will be. */
  async typingSettled(): Promise<void> {
    await this.#typing;
  }

  /** Has the visible cursor travel to a point and flash there. */
  async pointAt(x: number, y: number): Promise<void> {
    const show = (press: boolean) =>
      this.#pane
        .page()
        .run(pageCall('cursor', 'showCursor', x, y, press), 'cursor')
        .catch(() => {}); // only for the eye
    await show(false);
    await wait(CURSOR_TRAVEL_MS);
    await show(true);
  }

  /** `isStillThere` is asked last: the page may have moved its target while the cursor was on its way. */
  async click(
    x: number,
    y: number,
    isStillThere?: () => boolean | Promise<boolean>,
    leaving?: () => void,
    arrived?: () => Promise<void>,
  ): Promise<boolean> {
    const pane = this.#pane;
    pane.watch = null;
    await this.#typing;
    if (pane.closed) return false;
    await this.pointAt(x, y);
    await pane.page().takeOver();
    if (isStillThere && !(await isStillThere())) {
      pane.appendLog(say('targetMoved', { x, y }));
      return false;
    }
    if (pane.closed) return false;
    await pane.page().click(x, y, leaving, arrived);
    pane.appendLog(`→ click (${x}, ${y})`);
    pane.recordAction('click', `(${x}, ${y})`);
    return true;
  }

  /** False when the pane was closed meanwhile. */
  type(text: string, options: TypeOptions = {}): Promise<boolean> {
    this.#pane.watch = null;
    const typing = this.#typing.then(() =>
      options.isAimed ? this.#type(text, options) : this.#typeAtFocus(text, options),
    );
    this.#typing = typing.catch(() => {}); // its caller's
    return typing;
  }

  async press(key: Key, leaving?: () => void): Promise<boolean> {
    const pane = this.#pane;
    pane.watch = null;
    await this.#typing;
    if (pane.closed) return false;
    await this.#aimAtFocus('key');
    await pane.page().press(key, leaving);
    pane.appendLog(say('key', { key }));
    pane.recordAction('press', key);
    return true;
  }

  /** Nobody has said which field it is for. */
  async #aimAtFocus(kind: Keys): Promise<void> {
    const pane = this.#pane;
    if (await pane.page().keepsFocus(kind)) throw new TypingRefusedError('person-types');
    const isFine: boolean | undefined = await pane.askHands(`aimAtFocus('${kind}')`);
    if (!isFine) throw new TypingRefusedError(isFine === false ? 'person-types' : 'focus-moved');
    await pane.page().takeOver();
  }

  async scroll(deltaY: number): Promise<boolean> {
    const pane = this.#pane;
    const { width, height } = pane.bounds;
    await pane.page().takeOver();
    await pane.page().wheel(Math.round(width / 2), Math.round(height / 2), deltaY);
    pane.appendLog(`→ scroll ${deltaY}`);
    pane.recordAction('scroll', `${deltaY}`);
    return true;
  }

  async #typeAtFocus(text: string, options: TypeOptions): Promise<boolean> {
    const pane = this.#pane;
    if (pane.closed) return false;
    const page = pane.page();
    const takesText = pageFunction('focus', 'takesText');
    const inFrame = await page.askFocusInFrame(takesText);
    const takes = inFrame ?? (await page.run(`${takesText}(${focused()}())`, HANDS_WORLD));
    if (takes === 'nothing')
      throw new Error('What has the focus takes no text, so nothing was typed. Click a text field first.');
    // A list in a frame does not get our keys.
    if (takes === 'picks' || inFrame === 'keys') {
      const what = inFrame === 'keys' ? 'A list in a frame' : 'A date, time or colour';
      throw new Error(`${what} can only be set by the user here, so nothing was typed. Ask them, or go on without it.`);
    }
    await this.#aimAtFocus('text');
    if (takes === 'text') return this.#type(text, options);
    const keys = text.replace(/\s+/g, ' ').trim();
    await this.#typeKeys(keys, await pane.askHands('taken()'), () => options.signal?.throwIfAborted());
    this.noteTyped(text);
    return true;
  }

  /** Also for what a script of ours has entered into the page. */
  noteTyped(text: string): void {
    this.#pane.appendLog(say('type', { text: cutText(text, 50) }));
    this.#pane.recordAction('type', `(${text.length} chars)`);
  }

  /** The keys arrive in the field that was aimed at, or nowhere. It had taken `earlier` keys before; answers how many now. */
  async #typeKeys(
    keys: string,
    earlier: number | undefined,
    leaving: () => void,
    { typedBefore = 0, total = keys.length, pause = 'Promise.resolve()' } = {},
  ): Promise<number> {
    let taken: number | undefined;
    if (earlier !== undefined) {
      const page = this.#pane.page();
      let followed: Promise<number | undefined> | undefined;
      await page.typeKeys(keys, leaving, () => {
        followed = page.run(`${pause}.then(() => evuHands.taken())`, HANDS_WORLD).catch(ignoreGone);
        followed.catch(() => {}); // awaited below
      });
      taken = await followed;
      if (taken === earlier + Array.from(keys).length) return taken;
    }
    const typed = earlier === undefined || taken === undefined ? undefined : typedBefore + taken - earlier;
    this.#pane.appendLog(say('typingStopped', { typed: typed ?? '?', total }));
    this.#pane.recordAction('type', `(${typed ?? '?'}/${total} chars, focus lost)`);
    throw new TypingLostError(typed, total);
  }

  async #type(text: string, { signal, until, manyLines, replaces, onProgress }: TypeOptions): Promise<boolean> {
    const pane = this.#pane;
    let typed = 0;
    const advance = (by: number) => {
      typed += by;
      onProgress?.(typed);
    };
    const goesOn = () => {
      if (!signal?.aborted) return !pane.closed;
      pane.appendLog(say('typingStopped', { typed, total: text.length }));
      pane.recordAction('type', `(${typed}/${text.length} chars, stopped)`);
      throw new TypingStoppedError(typed);
    };
    const refuse = (reason: TypingRefusedError['reason']) => {
      pane.appendLog(say('typingRefused', { total: text.length }));
      pane.recordAction('type', `(0/${text.length} chars, ${reason})`);
      return new TypingRefusedError(reason);
    };

    if (!goesOn()) return false;
    const page = pane.page();
    const look = `evuHands.isAimed() && ${pageFunction('paste', 'linesOf')}(${focused()}())`;
    const box: BoxInFocus | false = await page.run(look, HANDS_WORLD);
    if (!box || (manyLines && box !== 'lines')) throw refuse('focus-moved');
    const line = text.replace(/[\r\n]+/g, ' ');
    if (box === 'lines') {
      // Only a code editor itself knows all its text: it draws the lines in view.
      if (replaces) await page.press('SelectAll', goesOn);
      advance(text.length); // a page that hangs from here on has most likely got it
      const values = [focused(), JSON.stringify(text), until ?? Number.MAX_SAFE_INTEGER];
      const script = `evuHands.isAimed() ? ${pageFunction('paste')}(${values.join()}) : null`;
      const isTaken: boolean | null = await page.run(script, HANDS_WORLD);
      if (!isTaken && goesOn()) throw refuse(isTaken === null ? 'focus-moved' : 'not-taken');
      await page.press('Control'); // as at the end of Ctrl+V: many a page looks only then at what a box holds
    } else if (box === 'unknown') {
      await page.insertText(line, goesOn);
    } else {
      const keys = Array.from(line);
      const isShort = keys.length <= FORMATTED_MAX;
      const pause = isShort ? (/\d/.test(line) ? untilFormatted : untilDrawn) : undefined;
      let taken: number | undefined = await pane.askHands('taken()');
      while (keys.length > 0) {
        if (!goesOn()) return false;
        const chunk = keys.splice(0, isShort ? 1 : TYPE_CHUNK).join('');
        const typing = this.#typeKeys(chunk, taken, goesOn, { typedBefore: typed, total: text.length, pause });
        taken = await typing.catch((error: unknown) => {
          const isPartial = typed > 0 && error instanceof PersonTypesBesideError;
          throw isPartial ? new TypingStoppedError(typed, 'The user is typing in this window, so ') : error;
        });
        advance(chunk.length);
      }
    }
    if (!goesOn()) return false;
    this.noteTyped(text);
    return true;
  }
}
