import { setTimeout as sleep } from 'node:timers/promises';

/** The time of the tools that wait. Tests hand in their own. */
export interface WaitClock {
  now(): number;
  /** Ends early, and quietly, when the signal fires. */
  sleep(ms: number, signal?: AbortSignal): Promise<void>;
}

export const systemClock: WaitClock = {
  now: () => performance.now(),
  sleep: (ms, signal) => sleep(ms, undefined, { signal }).catch(() => {}),
};
