import { TerminalModes } from '@halvek/shared/terminalModes';
import { keepEnd } from './replay.ts';

/** Enough to find the start of a line in. */
const CUT_UNITS = 8_000;

/** Output that waits for a terminal, in the chunks in which it came: one long string would be copied at each change. */
export class WaitingText {
  length = 0;
  #chunks: string[] = [];
  #head = 0;

  add(text: string): void {
    if (text === '') return;
    this.#chunks.push(text);
    this.length += text.length;
  }

  /** Takes from the start. */
  take(most: number): string {
    let text = '';
    while (this.length > 0 && text.length < most) text += this.#takeOfChunk(most - text.length);
    return text;
  }

  /** Drops the start, up to a line's beginning, but for the terminal modes that it switches. */
  keepEnd(most: number): void {
    const modes = new TerminalModes();
    while (this.length > most) modes.read(this.#takeOfChunk(this.length - most));
    const cut = this.take(CUT_UNITS);
    const start = keepEnd(`\x1b[m${modes.toString()}${cut}`, cut.length);
    this.#chunks = [start, ...this.#chunks.slice(this.#head)];
    this.#head = 0;
    this.length += start.length;
  }

  #takeOfChunk(most: number): string {
    const chunk = this.#chunks[this.#head]!;
    this.#chunks[this.#head] = chunk.slice(most);
    if (chunk.length <= most && ++this.#head > this.#chunks.length / 2) {
      this.#chunks = this.#chunks.slice(this.#head);
      this.#head = 0;
    }
    this.length -= Math.min(most, chunk.length);
    return chunk.slice(0, most);
  }
}
