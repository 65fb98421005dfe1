// eslint-disable-next-line no-control-regex
const COLOUR_LINE_END_OR_WORD = /(\x1b\[[\d;]*m)|(\r?\n)|[ \t]*([^\s\x1b]+)|[ \t]+/g;

/** Ends lines between words, where a terminal would break them within one. A line may come in pieces. */
export class WordWrap {
  columns = Infinity;
  #column = 0;

  wrap(text: string): string {
    return text.replace(COLOUR_LINE_END_OR_WORD, (piece: string, colour?: string, lineEnd?: string, word?: string) => {
      if (colour) return piece;
      const isTooLong = this.#column > 0 && word && this.#column + piece.length > this.columns;
      this.#column = lineEnd ? 0 : isTooLong ? word.length : this.#column + piece.length;
      return isTooLong ? `\r\n${word}` : piece;
    });
  }
}
