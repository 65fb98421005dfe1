/** Timers take no longer delay: they would fire at once. */
const LONGEST_DELAY_MS = 2 ** 31 - 1;

/** Expires, once, after a window of silence. It does not keep the app running. */
export class InactivityClock {
  readonly #ms: number;
  readonly #onExpire: () => void;
  #timer: NodeJS.Timeout | undefined;
  #pauses = 0;
  #isStopped = false;

  /** A shorter `firstMs` counts silence that began before the clock. */
  constructor(ms: number, onExpire: () => void, firstMs = ms) {
    this.#ms = ms;
    this.#onExpire = onExpire;
    this.#arm(firstMs);
  }

  touch(): void {
    this.#arm(this.#ms);
  }

  /** Each pause needs its own `resume`. */
  pause(): void {
    this.#pauses += 1;
    clearTimeout(this.#timer);
  }

  resume(): void {
    if (this.#pauses === 0) return;
    this.#pauses -= 1;
    this.touch();
  }

  stop(): void {
    this.#isStopped = true;
    clearTimeout(this.#timer);
  }

  #arm(ms: number): void {
    if (this.#isStopped || this.#pauses > 0) return;
    clearTimeout(this.#timer);
    const expire = () => {
      this.stop();
      this.#onExpire();
    };
    this.#timer = setTimeout(expire, Math.min(Math.max(1, ms), LONGEST_DELAY_MS)).unref();
  }
}
