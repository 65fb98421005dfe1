import { MARKED_ROW, terminalTraits } from '@halvek/adapters/specs';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import { isTyped } from '@halvek/shared/terminalReport';
import type { Terminal } from '@xterm/xterm';
import { useApp } from '../../store/app.ts';
import { answerRow } from './answerRow.ts';

/**
 * An agent draws a question with its choices in up to 24 rows of 80 columns. With less it leaves some out, and neither the
 * person nor we can tell what it asks.
 */
const AGENT_SIZE = { cols: 80, rows: 24 };

/** A question with a blank row below it. */
const QUESTION_ROWS = 2;

const paneOf = (paneId: string) => useApp.getState().panes.find(({ id }) => id === paneId);

export const leastRows = (paneId: string, cols: number): number => {
  const pane = paneOf(paneId);
  if (pane?.engine !== 'real' || terminalTraits(pane.adapter).isPlain) return 1;
  return Math.ceil(AGENT_SIZE.rows * Math.max(1, AGENT_SIZE.cols / cols));
};

/**
 * Where a terminal is higher than its place, this shows the last answer; while the person types, the input line; in a menu,
 * the present choice with the question above. The wheel goes to the other rows, and only then into what has scrolled away.
 */
export class TallTerminal {
  readonly #terminal: Terminal;
  readonly #host: HTMLElement;
  readonly #ends: readonly (() => void)[];
  /** In pixels, measured once for each size: to ask the page at every frame would make it lay out all terminals. */
  #rowHeight = 0;
  #height = 0;
  #top = 0;
  /** The person has turned to other rows. */
  #isHeld = false;
  #status: PaneStatus | undefined;
  /** The input line is what matters now, not the last answer. */
  #showsInput: boolean;
  /** The person has begun a text, and not sent it. */
  #isMidText = false;

  constructor(paneId: string, terminal: Terminal, host: HTMLElement) {
    this.#terminal = terminal;
    this.#host = host;
    const pane = paneOf(paneId);
    this.#status = pane?.status;
    this.#showsInput = pane?.metrics.turns === 0 && (pane.status === 'starting' || pane.status === 'idle');
    const drawn = terminal.onRender(() => this.#follow());
    const typed = terminal.onData((data) => {
      if (!isTyped(data)) return;
      this.#isMidText = !data.endsWith('\r');
      this.#showsInput = true;
      this.#isHeld = false;
      this.#follow();
    });
    let place = useApp.getState().panes.indexOf(pane!);
    const end = useApp.subscribe(({ panes }) => {
      const before = place;
      place = panes.findIndex(({ id }) => id === paneId);
      this.#onStatus(panes[place]?.status);
      // An element that moves in the page is no longer scrolled.
      if (place !== before) requestAnimationFrame(() => (host.scrollTop = this.#top));
    });
    this.#ends = [() => drawn.dispose(), () => typed.dispose(), end];
    terminal.attachCustomWheelEventHandler((event) => !this.#turn(event));
  }

  #onStatus(status: PaneStatus | undefined): void {
    const before = this.#status;
    if (status === before) return;
    this.#status = status;
    const isWriting = this.#isMidText && this.#terminal.textarea === document.activeElement;
    if (before !== 'starting' && !isWriting) this.#showsInput = false; // what the agent says is news again
    if ([before, status].includes('waiting_for_input')) this.#isHeld = false;
    this.#follow();
  }

  /** Its program waits for an answer. */
  get #asks(): boolean {
    return this.#status === 'waiting_for_input';
  }

  /** The terminal or its place has another size. */
  measure(): void {
    this.#height = this.#host.clientHeight;
    const row = this.#terminal.element?.querySelector('.xterm-rows > div');
    this.#rowHeight = row?.getBoundingClientRect().height ?? 0;
    this.#isHeld = false;
    this.#follow();
  }

  get #isTall(): boolean {
    return this.#rowHeight * this.#terminal.rows > this.#height + 1;
  }

  #textAt(row: number): string {
    const { active } = this.#terminal.buffer;
    const text = active.getLine(active.baseY + row)?.translateToString(true) ?? '';
    return text.replaceAll('\u00a0', ' '); // Claude Code puts one behind the sign of its input line
  }

  /** Below the last row with text, there is nothing to see. */
  get #end(): number {
    const { rows, buffer } = this.#terminal;
    let last = rows - 1;
    while (last > buffer.active.cursorY && !this.#textAt(last).trim()) last--;
    return Math.max(0, Math.ceil((last + 1) * this.#rowHeight - this.#height));
  }

  get #answer(): number {
    const texts = Array.from({ length: this.#terminal.rows }, (_, row) => this.#textAt(row));
    const row = answerRow(texts, Math.floor(this.#height / this.#rowHeight));
    return row === null ? this.#end : Math.min(this.#end, row * this.#rowHeight);
  }

  /** Where the present choice stands in the middle; the end of the menu, if the question shows there as well. */
  get #choice(): number {
    let row = this.#terminal.rows - 1;
    while (row >= 0 && !MARKED_ROW.test(this.#textAt(row))) row--;
    const [end, half] = [this.#end, Math.floor(this.#height / this.#rowHeight / 2)];
    const showsQuestion = (row - Math.min(half, QUESTION_ROWS)) * this.#rowHeight >= end;
    return row < 0 || showsQuestion ? end : Math.max(0, Math.min(end, (row - half) * this.#rowHeight));
  }

  #follow(): void {
    if (this.#isHeld) return;
    if (!this.#isTall) this.#scrollTo(0);
    else this.#scrollTo(this.#asks ? this.#choice : this.#showsInput ? this.#end : this.#answer);
  }
  #scrollTo(top: number): void {
    if (top === this.#top) return;
    this.#top = top;
    this.#host.scrollTop = top;
  }

  /** False when there is nothing more in this direction, and the turn is the terminal's. */
  #turn(event: WheelEvent): boolean {
    const { viewportY, baseY } = this.#terminal.buffer.active;
    if (!event.deltaY || !this.#isTall) return false;
    const end = this.#end;
    if (event.deltaY < 0 ? this.#top === 0 : viewportY < baseY || this.#top >= end) return false;
    const pixels = event.deltaMode === WheelEvent.DOM_DELTA_PIXEL ? event.deltaY : event.deltaY * this.#rowHeight;
    // Between the last answer and the input line there may be nothing to see, so the wheel leaps over that.
    const answer = this.#asks ? end : this.#answer;
    const isBelow = pixels < 0 ? this.#top > answer : this.#top >= answer;
    if (isBelow) this.#showsInput = pixels > 0;
    this.#scrollTo(isBelow ? (pixels < 0 ? answer : end) : Math.min(answer, Math.max(0, this.#top + pixels)));
    this.#isHeld = this.#asks || this.#top < answer;
    event.preventDefault();
    return true;
  }

  dispose(): void {
    for (const end of this.#ends) end();
  }
}
