import { useEffect, useState } from 'react';
import { errorText } from './errors.ts';

interface Loaded<T> {
  /** null while it loads. */
  data: T | null;
  /** Stays until a later load succeeds. */
  error: string | null;
  change: (change: (data: T) => T) => void;
}

/** What `load` gives, asked again whenever it is another function. The answer to an earlier one is dropped. */
export const useLoaded = <T>(load: () => Promise<T>): Loaded<T> => {
  const [answer, setAnswer] = useState<{ load: typeof load; data: T } | null>(null);
  const [error, setError] = useState<string | null>(null);
  useEffect(() => {
    let isWanted = true;
    load().then(
      (data) => {
        if (!isWanted) return;
        setAnswer({ load, data });
        setError(null);
      },
      (failure: unknown) => isWanted && setError(errorText(failure)),
    );
    return () => {
      isWanted = false;
    };
  }, [load]);
  const [change] = useState(
    () => (changed: (data: T) => T) => setAnswer((old) => old && { ...old, data: changed(old.data) }),
  );
  return { data: answer?.load === load ? answer.data : null, error, change };
};
