// oxlint-disable no-control-regex -- escape sequences begin with one
const SWITCH = /\x1b(?:\[\?([\d;]+)([hl])|([=>])|c)/g;
const UNFINISHED = /^\x1b(?:\[(?:\?[\d;]{0,40})?)?$/;

/**
 * The terminal modes that were switched in output which no terminal will get. They must stay switched: without
 * "bracketed paste", for one, a program would run a pasted text line by line.
 */
export class TerminalModes {
  /** In the order of their last switch: of the mouse's modes, the last one counts. */
  readonly #switches = new Map<string, string>();
  #unfinished = '';

  /** Takes the next piece of the dropped output. */
  read(piece: string): void {
    const text = this.#unfinished + piece;
    for (const [, numbers, state, keypad] of text.matchAll(SWITCH)) {
      if (numbers) for (const mode of numbers.split(';')) this.#note(mode, `\x1b[?${mode}${state}`);
      else if (keypad) this.#note('keypad', `\x1b${keypad}`);
      else this.#switches.clear(); // a full reset
    }
    const end = text.slice(-48);
    this.#unfinished = UNFINISHED.exec(end.slice(Math.max(0, end.lastIndexOf('\x1b'))))?.[0] ?? '';
  }

  /** What a terminal gets in place of all that was read. */
  toString(): string {
    return [...this.#switches.values(), this.#unfinished].join('');
  }

  #note(mode: string, sequence: string): void {
    this.#switches.delete(mode);
    if (mode.length <= 4 || mode === 'keypad') this.#switches.set(mode, sequence); // no real one is longer
  }
}
