import { useEffect, useState } from 'react';

/** Changes come in bursts, and each load is work for the process that also echoes the terminals. */
const PAUSE_MS = 250;

export type Subscribe = (changed: () => void) => () => void;

/** A number for `useQuery` that rises when `subscribe` tells of a change: at once, then once for all in a pause. */
export const useRevision = (subscribe: Subscribe): number => {
  const [revision, setRevision] = useState(0);
  useEffect(() => {
    let pause: ReturnType<typeof setTimeout> | undefined;
    let isStale = false;
    const changed = () => {
      isStale = pause !== undefined;
      if (isStale) return;
      setRevision((last) => last + 1);
      pause = setTimeout(() => {
        pause = undefined;
        if (isStale) changed();
      }, PAUSE_MS);
    };
    const unsubscribe = subscribe(changed);
    return () => {
      unsubscribe();
      clearTimeout(pause);
    };
  }, [subscribe]);
  return revision;
};
