import { terminalTraits } from '@halvek/adapters/specs';
import type { Terminal } from '@xterm/xterm';
import { useApp } from '../../store/app.ts';

/**
 * An agent draws a question with its choices in up to 24 rows of 80 columns. With less it leaves some out, and neither the
 * person nor we can tell what it asks.
 */
const AGENT_SIZE = { cols: 80, rows: 24 };

export const leastRows = (paneId: string, cols: number): number => {
  const pane = useApp.getState().panes.find(({ id }) => id === paneId);
  if (pane?.engine !== 'real' || terminalTraits(pane.adapter).isPlain) return 1;
  return Math.ceil(AGENT_SIZE.rows * Math.max(1, AGENT_SIZE.cols / cols));
};

/**
 * Where a terminal is higher than its place, this shows the end of what is drawn. The wheel goes up to the rows above, and
 * only then into what has scrolled away.
 */
export class EndOfTerminal {
  readonly #terminal: Terminal;
  readonly #host: HTMLElement;
  readonly #listeners: readonly { dispose(): void }[];
  /** In pixels, measured once for each size: to ask the page at every frame would make it lay out all terminals. */
  #rowHeight = 0;
  #height = 0;
  #top = 0;
  /** The person looks at the rows above. */
  #isHeld = false;

  constructor(terminal: Terminal, host: HTMLElement) {
    this.#terminal = terminal;
    this.#host = host;
    this.#listeners = [
      terminal.onRender(() => this.#follow()),
      terminal.onData(() => {
        this.#isHeld = false;
        this.#follow();
      }),
    ];
    terminal.attachCustomWheelEventHandler((event) => !this.#turn(event));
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

  /** Below the last row with text, there is nothing to see. */
  get #end(): number {
    const { rows, buffer } = this.#terminal;
    const { baseY, cursorY } = buffer.active;
    let last = rows - 1;
    while (
      last > cursorY &&
      !buffer.active
        .getLine(baseY + last)
        ?.translateToString(true)
        .trim()
    )
      last--;
    return Math.max(0, Math.ceil((last + 1) * this.#rowHeight - this.#height));
  }

  #follow(): void {
    if (!this.#isHeld) this.#scrollTo(this.#isTall ? this.#end : 0);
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
    this.#scrollTo(Math.min(end, Math.max(0, this.#top + pixels)));
    this.#isHeld = this.#top < end;
    event.preventDefault();
    return true;
  }

  dispose(): void {
    for (const listener of this.#listeners) listener.dispose();
  }
}
