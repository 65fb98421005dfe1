// oxlint-disable no-control-regex -- colours begin with one
/** A colour; a line's end; a word with the blanks before it; other blanks. */
const PARTS = /(\x1b\[[\d;]*m)|(\r?\n)|([ \t]*)([^\s\x1b]+)|[ \t]+/g;
const CUT_COLOUR = /\x1b(?:\[[\d;]*)?$/;
/** What a line can begin with, such as a list's sign or number: its text begins behind that. */
const SIGN = /^(?:[\p{P}\p{S}]+|\d+[.)])$/u;
const EMOJI = /\p{Emoji_Presentation}/gu;
const widthOf = (word: string) => (/^[ -~]*$/.test(word) ? word : word.replace(EMOJI, '  ')).length;

/** Ends lines between words, where a terminal would break them within one. A line may come in pieces. */
export class WordWrap {
  readonly columns: number;
  #column = 0;
  #isBehindBlank = false;
  /** The start of a colour that goes on in the next piece. */
  #cut = '';
  /** Where the line's text begins; null until it does. What is too long for the line goes on below that. */
  #indent: number | null = null;

  constructor(columns: number) {
    this.columns = columns;
  }

  wrap(next: string): string {
    const text = this.#cut + next;
    this.#cut = CUT_COLOUR.exec(text)?.[0] ?? '';
    return text
      .slice(0, text.length - this.#cut.length)
      .replace(PARTS, (piece: string, colour?: string, lineEnd?: string, blanks = '', word = '') => {
        if (colour) return piece;
        if (lineEnd) {
          this.#column = 0;
          this.#isBehindBlank = false;
          this.#indent = null;
          return '\r\n'; // what the person has sent has no returns
        }
        const width = widthOf(word);
        const start = this.#column + piece.length - word.length;
        const isTooLong = word && this.#indent !== null && start + width > this.columns;
        const mayBreak = isTooLong && (blanks || this.#isBehindBlank);
        this.#isBehindBlank = !word;
        if (word) this.#indent ??= SIGN.test(word) ? start + width + 1 : start;
        if (!mayBreak) {
          this.#column = this.#inRow(start + width);
          return piece;
        }
        const indent = this.#indent! <= this.columns / 3 ? this.#indent! : 0;
        this.#column = this.#inRow(indent + width);
        return `\r\n${' '.repeat(indent)}${word}`;
      });
  }

  /** The terminal itself breaks a word that is longer than a row. */
  #inRow(column: number): number {
    return column > this.columns ? ((column - 1) % this.columns) + 1 : column;
  }
}
