/** Calls `tick` from time to time, and never keeps the process alive for it. */
export abstract class SweepClock {
  readonly #everyMs: number;
  #timer: NodeJS.Timeout | undefined;

  constructor(everyMs: number) {
    this.#everyMs = everyMs;
  }

  abstract tick(): unknown;

  start(): void {
    this.#timer ??= setInterval(() => {
      try {
        this.tick();
      } catch (error) {
        console.error(`[${this.constructor.name}] sweep failed:`, error); // the next one may do better
      }
    }, this.#everyMs).unref();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }
}
