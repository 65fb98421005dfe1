const REMEMBERED = 500;

/** Claude Code reports one response in several lines, each with the usage of the whole: it must count once. */
export class UsageDeduper {
  readonly #ids = new Set<string>();

  /** True for the first sight of a response, and always for one without an id. */
  isNew(responseId: string | undefined): boolean {
    if (!responseId) return true;
    if (this.#ids.has(responseId)) return false;
    this.#ids.add(responseId);
    if (this.#ids.size > REMEMBERED) this.#ids.delete(this.#ids.values().next().value!);
    return true;
  }
}
