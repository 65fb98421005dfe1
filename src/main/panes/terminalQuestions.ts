/** Programs ask their terminal for its type, its state and the cursor's place, and many wait until they know. */
// oxlint-disable-next-line no-control-regex -- escape sequences begin with one
const QUESTIONS = /\x1b\[(?:(>?)0?c|([56])n)/g;
// oxlint-disable-next-line no-control-regex
const UNFINISHED = /\x1b(?:\[>?[056]?)?$/;

type Kind = 'type' | 'version' | 'state' | 'cursor';

// oxlint-disable no-control-regex
const ANSWERS: [Kind, RegExp][] = [
  ['type', /^\x1b\[\?[\d;]*c$/],
  ['version', /^\x1b\[>[\d;]*c$/],
  ['state', /^\x1b\[\dn$/],
  ['cursor', /^\x1b\[\d+;\d+R$/],
];
// oxlint-enable no-control-regex

/** The terminal on screen answers within some milliseconds, unless it is hidden or the window is gone. */
export const SCREEN_ANSWERS_MS = 300;
/** A busy window may still answer after us. */
const LATE_MS = 5000;
/** Nobody asks more at once, but a program that prints a binary file seems to. */
const MOST_OPEN = 100;

interface Options {
  write: (answer: string) => void;
  /** The last output, and how many rows the terminal has. */
  screen: () => { text: string; rows: number };
}

/** Answers a program's questions when no terminal on screen does. */
export class TerminalQuestions {
  readonly #options: Options;
  #open: Kind[] = [];
  #rest = '';
  #timer: NodeJS.Timeout | undefined;
  #answeredAt = -Infinity;

  constructor(options: Options) {
    this.#options = options;
  }

  printed(chunk: string): void {
    const text = this.#rest + chunk;
    this.#rest = UNFINISHED.exec(text.slice(-5))?.[0] ?? '';
    for (const [, version, state] of text.matchAll(QUESTIONS)) {
      if (this.#open.length === MOST_OPEN) break;
      this.#open.push(state === '6' ? 'cursor' : state ? 'state' : version ? 'version' : 'type');
    }
    if (this.#open.length > 0) this.#timer ??= setTimeout(this.#answer, SCREEN_ANSWERS_MS);
  }

  /** Whether the program should get what the terminal on screen says: not when it has our answer already. */
  accepts(data: string): boolean {
    const kind = ANSWERS.find(([, pattern]) => pattern.test(data))?.[0];
    if (!kind) return true;
    const at = this.#open.indexOf(kind);
    if (at < 0) return performance.now() - this.#answeredAt > LATE_MS;
    this.#open.splice(at, 1);
    if (this.#open.length === 0) this.stop();
    return true;
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#open = [];
  }

  readonly #answer = (): void => {
    const answers = this.#open.map((kind) => {
      if (kind === 'cursor') return `\x1b[${this.#row()};1R`;
      return { type: '\x1b[?1;2c', version: '\x1b[>0;276;0c', state: '\x1b[0n' }[kind];
    });
    this.stop();
    this.#answeredAt = performance.now();
    this.#options.write(answers.join(''));
  };

  /** Programs that draw below earlier output need no more than its lines. */
  #row(): number {
    const { text, rows } = this.#options.screen();
    const lines = text.slice(text.lastIndexOf('\x1b[2J') + 1).split('\n').length;
    return Math.min(lines, rows);
  }
}
