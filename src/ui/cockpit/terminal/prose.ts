import type { IMarker, Terminal } from '@xterm/xterm';
import { WRITE_CHUNK_SIZE } from './pump.ts';
import { keepEnd } from './replay.ts';
import { WordWrap } from './wordWrap.ts';

/** The 5,000 lines that a terminal keeps, with 80 characters each. */
const KEPT_CHARS = 400_000;
/** The terminal shows what stands between these at once. */
const BEGIN = '\x1b[?2026h\x1b[m\x1b[H\x1b[2J\x1b[3J';
const END = '\x1b[?2026l';

type ProseTerminal = Pick<Terminal, 'buffer' | 'cols' | 'onResize' | 'onScroll' | 'scrollToLine' | 'write'> & {
  registerMarker: (offset: number) => IMarker | undefined;
};

/**
 * Writes into a terminal what no program lays out, such as a maestro's words. Their lines end between words, and are
 * drawn anew when the terminal gets another width.
 */
export class Prose {
  readonly #terminal: ProseTerminal;
  #text = '';
  #lines: WordWrap;
  #isRedrawing = false;
  /** The first row in view, while the person reads further up. */
  #place: IMarker | undefined;

  constructor(terminal: ProseTerminal) {
    this.#terminal = terminal;
    this.#lines = new WordWrap(terminal.cols);
    terminal.onScroll(() => this.#notePlace());
    terminal.onResize(() => this.#redraw());
  }

  write(text: string, taken?: () => void): void {
    if (this.#text.length > 2 * KEPT_CHARS && !this.#isRedrawing) this.#text = keepEnd(this.#text, KEPT_CHARS);
    this.#text += text;
    this.#terminal.write(this.#isRedrawing ? '' : this.#lines.wrap(text), taken);
  }

  #redraw(): void {
    if (this.#isRedrawing || this.#terminal.cols === this.#lines.columns) return;
    this.#lines = new WordWrap(this.#terminal.cols);
    if (!this.#text) return;
    this.#isRedrawing = true;
    const below = this.#place && this.#lettersFrom(this.#place.line);
    let drawn = 0;
    // In pieces, as the whole text would take longer than a frame; with what is written meanwhile.
    const drawNext = () => {
      const piece = this.#text.slice(drawn, drawn + WRITE_CHUNK_SIZE);
      drawn += piece.length;
      if (piece) return this.#terminal.write(this.#lines.wrap(piece), drawNext);
      this.#isRedrawing = false;
      if (below !== undefined) this.#terminal.scrollToLine(this.#rowWith(below));
      this.#notePlace();
      this.#terminal.write(END);
      this.#redraw(); // the width may have changed again
    };
    this.#terminal.write(BEGIN, drawNext);
  }

  #notePlace(): void {
    const { viewportY, baseY, cursorY } = this.#terminal.buffer.active;
    if (this.#isRedrawing || this.#place?.line === viewportY) return;
    this.#place?.dispose();
    this.#place = viewportY < baseY ? this.#terminal.registerMarker(viewportY - baseY - cursorY) : undefined;
  }

  /** Blanks don't count: they change with the width. */
  #lettersIn(row: number): number {
    const line = this.#terminal.buffer.active.getLine(row);
    return line?.translateToString(true).replace(/\s/g, '').length ?? 0;
  }
  #lettersFrom(row: number): number {
    let letters = 0;
    for (let at = this.#terminal.buffer.active.length - 1; at >= row; at--) letters += this.#lettersIn(at);
    return letters;
  }
  /** The row from which on there are so many. */
  #rowWith(letters: number): number {
    let row = this.#terminal.buffer.active.length;
    for (let left = letters; left > 0 && row > 0;) left -= this.#lettersIn(--row);
    return row;
  }
}
