import { OVIX_LIMITS } from '../protocol.ts';

/** A timer that is set for longer, as a monthly quota asks, fires at once. */
const LONGEST_TIMER_MS = 2 ** 31 - 1;

/** The waits between attempts: about 1, 2, 4, 8, 16, 30, 30, … seconds, spread so that no wave meets the service. */
export class Backoff {
  #stepMs = 0;

  next(floorMs = 0): number {
    const { reconnectBaseDelayMs, reconnectMaxDelayMs, reconnectJitter } = OVIX_LIMITS;
    this.#stepMs = Math.min(this.#stepMs * 2 || reconnectBaseDelayMs, reconnectMaxDelayMs);
    const spread = this.#stepMs * (1 + reconnectJitter * (2 * Math.random() - 1));
    return Math.min(Math.max(spread, floorMs), LONGEST_TIMER_MS);
  }

  reset(): void {
    this.#stepMs = 0;
  }
}
