/** Clicks, keys and text as a person's hands make them, one at a time and visible. */
import { setTimeout as wait } from 'node:timers/promises';
import { cutText } from '@halvek/shared/values';
import type { BrowserPane } from './pane.ts';
import { pageCall } from './pageScripts.ts';
import { say } from './texts.ts';

/** The dot needs 0.28 s to get there. */
const CURSOR_TRAVEL_MS = 300;
const TYPE_CHUNK = 32;
const TYPE_CHUNK_PAUSE_MS = 12;

export type Key = 'Enter' | 'Tab' | 'Escape' | 'Backspace';

export interface TypeOptions {
  signal?: AbortSignal;
  /** Types line breaks as Shift+Enter, and refuses to go on when the box takes only one line. */
  lineBreaks?: boolean;
  /** Told how many characters are in the page. */
  onProgress?: (typed: number) => void;
}

export class TypingStoppedError extends Error {
  readonly typed: number;
  constructor(typed: number) {
    super(`typing stopped after ${typed} characters`);
    this.typed = typed;
  }
}

export class TypingRefusedError extends Error {
  readonly code = 'single-line';
  readonly typed: number;
  constructor(typed: number) {
    super(`typing refused after ${typed} characters: the focused box holds a single line`);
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
    signal?: AbortSignal,
  ): Promise<boolean> {
    const pane = this.#pane;
    pane.watch = null;
    await this.#typing;
    if (pane.closed) return false;
    await this.pointAt(x, y);
    if (isStillThere && !(await isStillThere())) {
      pane.appendLog(say('targetMoved', { x, y }));
      return false;
    }
    if (pane.closed) return false;
    await pane.page().click(x, y, signal);
    pane.appendLog(`→ click (${x}, ${y})`);
    pane.recordAction('click', `(${x}, ${y})`);
    return true;
  }

  /** False when the pane was closed meanwhile. Without options, nobody has seen to the focus yet. */
  type(text: string, options?: TypeOptions): Promise<boolean> {
    this.#pane.watch = null;
    const typing = this.#typing.then(() => (options ? this.#type(text, options) : this.#typeAtFocus(text)));
    this.#typing = typing.catch(() => {}); // its caller's
    return typing;
  }

  async press(key: Key): Promise<boolean> {
    const pane = this.#pane;
    pane.watch = null;
    await this.#typing;
    if (pane.closed) return false;
    await pane.page().press(key);
    pane.appendLog(say('key', { key }));
    pane.recordAction('press', key);
    return true;
  }

  async scroll(deltaY: number): Promise<boolean> {
    const pane = this.#pane;
    const { width, height } = pane.bounds;
    await pane.page().wheel(Math.round(width / 2), Math.round(height / 2), deltaY);
    pane.appendLog(`→ scroll ${deltaY}`);
    pane.recordAction('scroll', `${deltaY}`);
    return true;
  }

  async #typeAtFocus(text: string): Promise<boolean> {
    const pane = this.#pane;
    if (pane.closed) return false;
    const page = pane.page();
    const takes = await page.run(pageCall('focus', 'takesText'), 'typing');
    if (takes === 'text') return this.#type(text, {});
    if (takes === 'nothing')
      throw new Error('What has the focus takes no text, so nothing was typed. Click a text field first.');
    await page.typeKeys(text.replace(/\s+/g, ' ').trim());
    this.#noteTyped(text);
    return true;
  }

  #noteTyped(text: string): void {
    this.#pane.appendLog(say('type', { text: cutText(text, 50) }));
    this.#pane.recordAction('type', `(${text.length} chars)`);
  }

  async #type(text: string, { signal, lineBreaks = false, onProgress }: TypeOptions): Promise<boolean> {
    const pane = this.#pane;
    let typed = 0;
    const advance = (by: number) => {
      typed = Math.min(text.length, typed + by);
      onProgress?.(typed);
    };
    const goesOn = () => {
      if (!signal?.aborted) return !pane.closed;
      pane.appendLog(say('typingStopped', { typed, total: text.length }));
      pane.recordAction('type', `(${typed}/${text.length} chars, stopped)`);
      throw new TypingStoppedError(typed);
    };

    for (const [at, line] of text.split(/\r\n|\r|\n/).entries()) {
      if (at > 0) {
        if (!goesOn()) return false;
        const isBroken = await this.#breakLine(lineBreaks, signal);
        if (!isBroken && !goesOn()) return false;
        if (!isBroken && lineBreaks) {
          pane.appendLog(say('typingRefused', { typed, total: text.length }));
          pane.recordAction('type', `(${typed}/${text.length} chars, single-line)`);
          throw new TypingRefusedError(typed);
        }
        advance(text.startsWith('\r\n', typed) ? 2 : 1);
      }
      const characters = Array.from(line);
      for (let from = 0; from < characters.length; from += TYPE_CHUNK) {
        if (!goesOn()) return false;
        const chunk = characters.slice(from, from + TYPE_CHUNK).join('');
        await pane.page().insertText(chunk);
        advance(chunk.length);
        await wait(TYPE_CHUNK_PAUSE_MS);
      }
    }
    if (!goesOn()) return false;
    this.#noteTyped(text);
    return true;
  }

  /** False when the focus is in a box of one line: there, a line break would send the form. */
  async #breakLine(asKey: boolean, signal: AbortSignal | undefined): Promise<boolean> {
    const page = this.#pane.page();
    if (!(await page.run(pageCall('lineBreak', 'beginLineBreak'), 'typing'))) return false;
    const isLate = signal?.aborted;
    if (!isLate) await (asKey ? page.press('Enter', true) : page.insertText('\n'));
    const isBroken = await page.run(pageCall('lineBreak', 'endLineBreak'), 'typing').catch(() => true); // it has gone on
    return isBroken && !isLate;
  }
}
