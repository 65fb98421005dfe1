const LOOK_MS = 5000;
/** A busy process is late too, but never by this much. */
const ASLEEP_MS = 30_000;

/** Calls back when the machine has woken from sleep: the clock has then jumped. The returned function ends it. */
export const onResume = (resumed: () => void, now: () => number = Date.now): (() => void) => {
  let last = now();
  const timer = setInterval(() => {
    const slept = now() - last > LOOK_MS + ASLEEP_MS;
    last = now();
    if (slept) resumed();
  }, LOOK_MS);
  timer.unref();
  return () => clearInterval(timer);
};
