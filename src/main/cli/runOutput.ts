/** The most that a run keeps of its output; only its end ever explains anything. */
const KEPT_CHARACTERS = 64 * 1024;

/**
 * Joins what a CLI prints, and the lines that we add, into the one stream that a renderer reads. Standard output passes
 * at once. Everything else waits until that stands at a line end: in the middle of an event it would destroy both.
 */
export class RunOutput {
  readonly #sink: (text: string) => void;
  #waiting = '';
  #errorLine = '';
  #isMidLine = false;
  #kept = '';

  constructor(sink: (text: string) => void) {
    this.#sink = sink;
  }

  /** What the CLI printed last, without the lines that we added. */
  get text(): string {
    return this.#kept;
  }

  stdout(chunk: string): void {
    if (!chunk) return;
    this.#keep(chunk);
    this.#sink(chunk);
    this.#isMidLine = !chunk.endsWith('\n');
    this.#release();
  }

  stderr(chunk: string): void {
    this.#keep(chunk);
    const text = this.#errorLine + chunk;
    const end = text.lastIndexOf('\n') + 1;
    this.#errorLine = text.slice(end);
    this.addLines(text.slice(0, end));
  }

  /** Whole lines, each with its line end. */
  addLines(lines: string): void {
    this.#waiting += lines;
    this.#release();
  }

  /** The process has ended, so a line that it left unfinished stays as it is. */
  processEnded(): void {
    if (this.#isMidLine) this.#sink('\n');
    this.#isMidLine = false;
    if (this.#errorLine) this.#waiting += `${this.#errorLine}\n`;
    this.#errorLine = '';
    this.#release();
  }

  #release(): void {
    if (this.#isMidLine || !this.#waiting) return;
    const lines = this.#waiting;
    this.#waiting = '';
    this.#sink(lines);
  }

  #keep(chunk: string): void {
    this.#kept = (this.#kept + chunk).slice(-KEPT_CHARACTERS);
  }
}
