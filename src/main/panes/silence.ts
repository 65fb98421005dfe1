/** Calls `act` when nothing has touched it for a while. One timer serves any number of touches. */
export class SilenceTimer {
  readonly #quietMs: () => number;
  readonly #act: () => void;
  #touchedAt = 0;
  #timer: NodeJS.Timeout | undefined;

  constructor(quietMs: () => number, act: () => void) {
    this.#quietMs = quietMs;
    this.#act = act;
  }

  touch(): void {
    this.#touchedAt = performance.now();
    this.#timer ??= setTimeout(this.#check, this.#quietMs());
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
  }

  readonly #check = () => {
    const left = this.#quietMs() - (performance.now() - this.#touchedAt);
    this.#timer = left > 0 ? setTimeout(this.#check, Math.ceil(left)) : undefined;
    if (!this.#timer) this.#act();
  };
}
