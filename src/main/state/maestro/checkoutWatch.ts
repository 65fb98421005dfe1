/** Sees when the user has done what a merge waits for: their commit or stash wakes nobody by itself. */
import { watchFiles } from '../../common/watchFiles.ts';

/** Of the time, so much at most passes in looks, however big the project is. */
const SHARE = 1 / 30;
const LEAST_PAUSE_MS = 2000;
/** Reached after five minutes: the user may be away for days, with the computer on its battery. */
const USUAL_PAUSE_MS = 15_000;
const PAUSE_GROWTH = 1 / 20;

export interface Settling {
  isSettled: () => Promise<boolean>;
  /** The file that git writes at each commit and stash, so a look is due then. When files are moved away, it stays. */
  index?: string;
  /** The merge itself was refused. Otherwise it is known before the work begins. */
  isAtMerge?: boolean;
}

interface Wait {
  settling: Settling;
  since: number;
  next?: NodeJS.Timeout | undefined;
  stopWatching?: () => void;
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

  keepsMerge(missionId: string): boolean {
    return this.#waits.get(missionId)?.settling.isAtMerge === true;
  }

  begin(missionId: string, settling: Settling): void {
    this.end(missionId);
    const wait: Wait = { settling, since: performance.now() };
    this.#waits.set(missionId, wait);
    const { index } = settling;
    if (index)
      wait.stopWatching = watchFiles(
        () => [index],
        () => this.#lookIn(0, missionId, wait),
      );
    this.#lookIn(LEAST_PAUSE_MS, missionId, wait);
  }

  /** After a pause. */
  goOn(missionId: string): void {
    const wait = this.#waits.get(missionId);
    if (wait) this.begin(missionId, wait.settling);
  }

  end(missionId: string): void {
    const wait = this.#waits.get(missionId);
    wait?.stopWatching?.();
    clearTimeout(wait?.next);
    this.#waits.delete(missionId);
  }

  #lookIn(pauseMs: number, missionId: string, wait: Wait): void {
    const isCurrent = () => this.#waits.get(missionId) === wait;
    const look = async () => {
      wait.next = undefined;
      if (!isCurrent()) return;
      if (!this.#ports.isAtWork(missionId)) return wait.stopWatching?.();
      const begunAt = performance.now();
      const isSettled = await wait.settling.isSettled().catch(() => false); // the project may be gone for the moment
      if (!isCurrent()) return;
      if (!isSettled) {
        if (wait.next) return; // something has changed meanwhile
        const now = performance.now();
        const patience = Math.min((now - wait.since) * PAUSE_GROWTH, USUAL_PAUSE_MS);
        return this.#lookIn(Math.max(LEAST_PAUSE_MS, patience, (now - begunAt) / SHARE), missionId, wait);
      }
      this.end(missionId);
      this.#ports.settled(missionId);
    };
    clearTimeout(wait.next);
    wait.next = setTimeout(() => void look(), pauseMs).unref();
  }
}
