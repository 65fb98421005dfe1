/** Spreads the first drawing of many terminals that are created together, as when a workspace opens. */
export const CREATION_STAGGER_MS = 25;
export const BURST_WINDOW_MS = 50;
export const MAX_STAGGER_SLOTS = 8;

export const createCreationDelay = (now: () => number = () => performance.now()) => {
  let last = -Infinity;
  let slot = 0;
  /** How many milliseconds a new terminal has to wait. The focused one never does. */
  return (priority: boolean): number => {
    if (priority) return 0;
    const time = now();
    slot = time - last > BURST_WINDOW_MS ? 0 : Math.min(slot + 1, MAX_STAGGER_SLOTS);
    last = time;
    return slot * CREATION_STAGGER_MS;
  };
};
