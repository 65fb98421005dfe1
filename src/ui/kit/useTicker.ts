import { useEffect, useState } from 'react';

/** The time, read again every `intervalMs` while `active`. Use it in the smallest component that shows a time. */
export const useTicker = (intervalMs: number, active = true): number => {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!active) return;
    const tick = () => setNow(Date.now());
    tick();
    const timer = setInterval(tick, intervalMs);
    return () => clearInterval(timer);
  }, [intervalMs, active]);
  return now;
};
