/** Sees when the user has done what a merge waits for: their commit or stash wakes nobody by itself. */

/** Of the time, so much at most passes in looks, however big the project is. */
const SHARE = 1 / 30;
const LEAST_PAUSE_MS = 2000;
/** Reached after five minutes: the user may be away for days, with the computer on its battery. */
const USUAL_PAUSE_MS = 15_000;
const PAUSE_GROWTH = 1 / 20;

interface Wait {
  isSettled: () => Promise<boolean>;
  since: number;
}

interface Ports {
  /** Otherwise nobody looks until the mission goes on. */
  isAtWork: (missionId: string) => boolean;
  settled: (missionId: string) => void;
}

export class CheckoutWatch {
  readonly #ports: Ports;
  readonly #waits = new Map<string, Wait>();

  constructor(ports: Ports) {
    this.#ports = ports;
  }

  begin(missionId: string, isSettled: Wait['isSettled']): void {
    const wait = { isSettled, since: performance.now() };
    this.#waits.set(missionId, wait);
    this.#lookIn(LEAST_PAUSE_MS, missionId, wait);
  }

  /** After a pause. */
  goOn(missionId: string): void {
    const wait = this.#waits.get(missionId);
    if (wait) this.begin(missionId, wait.isSettled);
  }

  end(missionId: string): void {
    this.#waits.delete(missionId);
  }

  #lookIn(pauseMs: number, missionId: string, wait: Wait): void {
    const isCurrent = () => this.#waits.get(missionId) === wait;
    const look = async () => {
      if (!isCurrent() || !this.#ports.isAtWork(missionId)) return;
      const begunAt = performance.now();
      const isSettled = await wait.isSettled().catch(() => false); // the project may be gone for the moment
      if (!isCurrent()) return;
      if (!isSettled) {
        const now = performance.now();
        const patience = Math.min((now - wait.since) * PAUSE_GROWTH, USUAL_PAUSE_MS);
        return this.#lookIn(Math.max(LEAST_PAUSE_MS, patience, (now - begunAt) / SHARE), missionId, wait);
      }
      this.end(missionId);
      this.#ports.settled(missionId);
    };
    setTimeout(() => void look(), pauseMs).unref();
  }
}
