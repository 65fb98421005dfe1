import { TerminalModes } from '@halvek/shared/terminalModes';

export const DEFAULT_SCROLLBACK_CAP_BYTES = 120 * 1024;
export const MOCK_SCROLLBACK_CAP_BYTES = 200_000;

/**
 * A pane's last output, bounded in bytes of UTF-8. It is always a suffix of everything appended, so that its end can be
 * matched with the position of the live output.
 */
export class ScrollbackBuffer {
  readonly #cap: number;
  #chunks: string[] = [];
  /** The oldest chunk that is left: dropping one moves this, and not the whole list. */
  #head = 0;
  #bytes = 0;
  #hasDropped = false;
  #dropped = new TerminalModes();

  constructor(capBytes = DEFAULT_SCROLLBACK_CAP_BYTES) {
    this.#cap = capBytes;
  }

  append(chunk: string): void {
    if (!chunk) return;
    this.#chunks.push(chunk);
    this.#bytes += Buffer.byteLength(chunk);
    this.#hasDropped ||= this.#bytes > this.#cap;
    while (this.#bytes > this.#cap && this.#head < this.#chunks.length - 1) {
      this.#bytes -= Buffer.byteLength(this.#chunks[this.#head]!);
      this.#dropped.read(this.#chunks[this.#head]!);
      this.#chunks[this.#head++] = '';
    }
    if (this.#bytes > this.#cap) {
      const kept = trimSuffixToByteBudget(chunk, this.#cap);
      this.#dropped.read(chunk.slice(0, chunk.length - kept.length));
      this.#chunks = [kept];
      this.#head = 0;
      this.#bytes = Buffer.byteLength(kept);
    } else if (this.#head > 1024 && this.#head > this.#chunks.length / 2) {
      this.#chunks = this.#chunks.slice(this.#head);
      this.#head = 0;
    }
  }

  get hasDropped(): boolean {
    return this.#hasDropped;
  }

  toString(): string {
    const left = this.#chunks.length - this.#head;
    return left === 1 ? this.#chunks[this.#head]! : this.#chunks.slice(this.#head).join('');
  }

  /** What a new terminal needs before the output that is left, to be in the modes that the program has set. */
  get droppedModes(): string {
    return this.#dropped.toString();
  }

  /** The last `length` UTF-16 units; touches only the chunks that hold them. */
  tail(length: number): string {
    if (length <= 0) return '';
    let from = this.#chunks.length;
    for (let gathered = 0; from > this.#head && gathered < length;) gathered += this.#chunks[--from]!.length;
    return this.#chunks.slice(from).join('').slice(-length);
  }

  clear(): void {
    this.#chunks = [];
    this.#head = 0;
    this.#bytes = 0;
    this.#hasDropped = false;
    this.#dropped = new TerminalModes();
  }
}

/** The longest end of `text` that fits in `capBytes` of UTF-8; never half a surrogate pair. */
export const trimSuffixToByteBudget = (text: string, capBytes: number): string => {
  let from = text.length;
  for (let bytes = 0; from > 0;) {
    const unit = text.charCodeAt(from - 1);
    const isPair = isBetween(unit, 0xdc00, 0xdfff) && from > 1 && isBetween(text.charCodeAt(from - 2), 0xd800, 0xdbff);
    bytes += isPair ? 4 : unit < 0x80 ? 1 : unit < 0x800 ? 2 : 3;
    if (bytes > capBytes) break;
    from -= isPair ? 2 : 1;
  }
  return text.slice(from);
};

const isBetween = (unit: number, low: number, high: number) => unit >= low && unit <= high;
