import { createRequire } from 'node:module';
import { limitCounts } from '@halvek/shared/terminalCounts';
import type * as Serialize from '@xterm/addon-serialize';
import type * as Graphemes from '@xterm/addon-unicode-graphemes';
import type * as Headless from '@xterm/headless';
import { DancingDots } from './dancingDots.ts';

/** The emulator takes 30 ms and 6 MB, so it comes with the first agent's pane. Node finds no names in it to import. */
const load = createRequire(import.meta.url);

/** The library reads its table from the start of a buffer's memory, which in Node's shared pool holds other things. */
const loadGraphemes = (): typeof Graphemes => {
  const { poolSize } = Buffer;
  Buffer.poolSize = 0;
  try {
    return load('@xterm/addon-unicode-graphemes');
  } finally {
    Buffer.poolSize = poolSize;
  }
};

/** At 120 columns, 1.4 MB. */
const KEPT_LINES = 1000;
/** The emulator reads 30 MB a second, and throws at 50 MB. Of a program that stays faster, some is left out. */
const MOST_UNREAD = 8_000_000;
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const UNFINISHED_SEQUENCE = /\x1b(?:\[[0-?]*[ -/]*|\][^\x07\x1b]*\x1b?|[()])?$/;
/**
 * The emulator looks at the clock only after a whole piece of text. Orders that move or clear the whole screen take up to
 * 0.2 ms each: printed by the 64 KB, they held every key press back for a second.
 */
const MOST_SLOW_ORDERS = 100;
/** All but colours, cursor moves, links and the like. What a CLI draws at once has few, so nobody sees it half drawn. */
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const SLOW_ORDER = /\x9b|\x1b(?![\\\]()]|\[[\d;:]*[A-HKXdfm])/g;

/** Each ends before an order, never within a sequence. */
const inPieces = (text: string): string[] => {
  const ends = [...text.matchAll(SLOW_ORDER)].map(({ index }) => index);
  const cuts = [0, ...ends.filter((_, at) => at > 0 && at % MOST_SLOW_ORDERS === 0)];
  return cuts.map((from, at) => text.slice(from, cuts[at + 1]));
};

/** Also the dots of `dancingDots.ts`. */
const BLANKS = /[\u00a0\u2800-\u28ff]/g;

/** The serializer leaves these out: whether the cursor shows, and the form in which the mouse is told. */
const CURSOR = 25;
const OTHER_MODES: readonly unknown[] = [CURSOR, 1006];

/** What a program's terminal shows. The agent CLIs draw by cursor moves, so their output alone has no words or lines. */
export class Screen {
  readonly #emulator: Headless.Terminal;
  readonly #serializer: Serialize.SerializeAddon;
  readonly #modes = new Map<unknown, string>();
  readonly #dots = new DancingDots();
  #title = '';
  #titledAt: number | undefined;
  /** The emulator reads a moment later, in slices. */
  readonly #unread: string[] = [];
  #unreadLength = 0;
  /** Held back until it is whole: a picture of the screen must not end in the middle of a sequence. */
  #unfinished = '';

  constructor(size: { cols: number; rows: number }) {
    const { Terminal } = load('@xterm/headless') as typeof Headless;
    const { SerializeAddon } = load('@xterm/addon-serialize') as typeof Serialize;
    const { UnicodeGraphemesAddon } = loadGraphemes();
    const emulator = new Terminal({ ...size, scrollback: KEPT_LINES, allowProposedApi: true, logLevel: 'off' });
    this.#emulator = emulator;
    this.#serializer = new SerializeAddon();
    emulator.loadAddon(this.#serializer);
    emulator.loadAddon(new UnicodeGraphemesAddon()); // an emoji is as wide as in the window
    limitCounts(emulator);
    emulator.onTitleChange((title) => {
      this.#title = title.trim();
      this.#titledAt = performance.now();
    });
    for (const final of ['h', 'l']) {
      emulator.parser.registerCsiHandler({ prefix: '?', final }, (modes) => {
        for (const mode of modes)
          if (OTHER_MODES.includes(mode)) this.#modes.set(mode, `\x1b[?${String(mode)}${final}`);
        return false; // the emulator acts on it as well
      });
    }
  }

  /** False when it is no news. */
  write(chunk: string): boolean {
    const all = this.#unfinished + chunk;
    this.#unfinished = UNFINISHED_SEQUENCE.exec(all.slice(-256))?.[0] ?? '';
    const text = all.slice(0, all.length - this.#unfinished.length);
    const isNews = !this.#dots.goOnWith(text);
    if (!text || this.#unreadLength > MOST_UNREAD) return isNews;
    this.#unreadLength += text.length;
    for (const piece of inPieces(text)) {
      this.#unread.push(piece);
      this.#emulator.write(piece, () => (this.#unreadLength -= this.#unread.shift()!.length));
    }
    return isNews;
  }

  resize(cols: number, rows: number): void {
    this.#emulator.resize(cols, rows);
  }

  /** Whether the emulator has read all that was written. */
  get isRead(): boolean {
    return this.#unreadLength === 0;
  }

  /** That of its window. */
  get title(): string {
    return this.#title;
  }

  /** When the program has last written it, be it the same. The user can switch that off. */
  get titledAt(): number | undefined {
    return this.#titledAt;
  }

  /** Where the cursor stands, counted as `rows` is. */
  get cursorRow(): number {
    return this.#emulator.buffer.active.cursorY;
  }
  /** Its line, counted from the first one that is kept, and what stands before and behind it there. */
  get cursor(): { line: number; before: string; behind: string } {
    const { active } = this.#emulator.buffer;
    const line = active.baseY + active.cursorY;
    const row = active.getLine(line);
    return {
      line,
      before: row?.translateToString(false, 0, active.cursorX) ?? '',
      behind: row?.translateToString(true, active.cursorX) ?? '',
    };
  }
  get showsCursor(): boolean {
    return !this.#modes.get(CURSOR)?.endsWith('l');
  }

  /** What is in sight, from the top. */
  rows(): string[] {
    const { active } = this.#emulator.buffer;
    const rowAt = (_: unknown, row: number) => active.getLine(active.baseY + row)?.translateToString(true) ?? '';
    return Array.from({ length: this.#emulator.rows }, rowAt).map((row) => row.replace(BLANKS, ' ').trimEnd());
  }

  /** A row in sight up to its first faint letter: what follows in an input line is a suggestion. */
  solidRow(row: number): string {
    const { active } = this.#emulator.buffer;
    const line = active.getLine(active.baseY + row);
    const cells = Array.from({ length: this.#emulator.cols }, (_, column) => line?.getCell(column));
    const faint = cells.findIndex((cell) => cell?.isDim() && /\p{L}/u.test(cell.getChars()));
    const end = cells[faint - 1]?.isInverse() ? faint - 1 : faint; // a cursor is drawn on its first letter
    return line?.translateToString(true, 0, end < 0 ? undefined : end).replace(BLANKS, ' ') ?? '';
  }

  /** All lines that are kept. What the terminal has wrapped is one line again. */
  text(): string {
    const { active } = this.#emulator.buffer;
    const lines: string[] = [];
    for (let row = 0; row < active.length; row++) {
      const line = active.getLine(row)!;
      lines.push((line.isWrapped ? (lines.pop() ?? '') : '') + line.translateToString(true));
    }
    return lines.map((line) => line.trimEnd()).join('\n');
  }

  /** Output that draws this screen in a new terminal, and ends where the next chunk goes on. */
  picture(): string {
    return [this.#serializer.serialize(), ...this.#modes.values(), ...this.#unread, this.#unfinished].join('');
  }
}
