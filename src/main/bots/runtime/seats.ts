/** A few places, given out in the order in which they were asked for. */
export class Seats {
  readonly #count: () => number;
  readonly #line = new Set<() => void>();
  #taken = 0;

  constructor(count: () => number) {
    this.#count = count;
  }

  get taken(): number {
    return this.#taken;
  }

  get waiting(): number {
    return this.#line.size;
  }

  get isFull(): boolean {
    return this.#taken >= this.#count();
  }

  /** False when the signal fires first. */
  async acquire(signal: AbortSignal): Promise<boolean> {
    if (signal.aborted) return false;
    if (!this.isFull) return Boolean(++this.#taken);
    return new Promise((resolve) => {
      const leave = (hasSeat: boolean) => {
        this.#line.delete(seat);
        signal.removeEventListener('abort', giveUp);
        resolve(hasSeat);
      };
      const seat = () => leave(true);
      const giveUp = () => leave(false);
      this.#line.add(seat);
      signal.addEventListener('abort', giveUp);
    });
  }

  release(): void {
    const [next] = this.#line;
    if (next) next();
    else this.#taken -= 1;
  }
}
