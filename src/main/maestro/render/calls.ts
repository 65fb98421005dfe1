import { callLine, callText, resultLine } from './text.ts';

/** The calls under way. Where several were made together, what one of them has answered stands under all: it is named. */
export class Calls {
  readonly #open = new Map<unknown, string>();
  #areTogether = false;

  begin(id: unknown, tool: string, input: unknown, isOurs: boolean): string {
    this.#open.set(id, callText(tool, input, isOurs));
    this.#areTogether ||= this.#open.size > 1;
    return callLine(tool, input, isOurs);
  }

  end(id: unknown, failed: boolean, text: string): string {
    const call = this.#areTogether && text ? this.#open.get(id) : undefined;
    this.#open.delete(id);
    if (this.#open.size === 0) this.#areTogether = false;
    return resultLine(failed, call === undefined ? text : `${call}: ${text}`);
  }

  /** What was broken off gets no result. */
  turnEnded(): void {
    this.#open.clear();
    this.#areTogether = false;
  }
}
