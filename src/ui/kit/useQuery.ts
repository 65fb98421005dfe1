import { type SetStateAction, useCallback, useEffect, useEffectEvent, useRef, useState } from 'react';
import { type BridgeError, parseBrowserError } from './errors.ts';

interface Answer<T> {
  key: string | null;
  /** The number of the request that it came from; 0 before the first. */
  number: number;
  data: T | null;
  error: BridgeError | null;
}

export interface Query<T> {
  /** null until the first answer. */
  data: T | null;
  /** Why the last request failed; what came before it stays in `data`. */
  error: BridgeError | null;
  /** Neither data nor an error has come yet. */
  loading: boolean;
  reload: () => void;
  /** Takes the answer to a change in place of what was loaded, and of what is still on its way. */
  change: (next: SetStateAction<T>) => void;
}

/**
 * What `fetcher` gives. It is asked again when `rev` changes, and `data` stays meanwhile. With another `key` the query
 * begins empty; with null it asks nothing.
 */
export const useQuery = <T>(key: string | null, fetcher: () => Promise<T>, rev: number | string = 0): Query<T> => {
  const nothing: Answer<T> = { key, number: 0, data: null, error: null };
  const [answer, setAnswer] = useState(nothing);
  const [reloads, setReloads] = useState(0);
  const requests = useRef(0);
  const fetch = useEffectEvent(fetcher);
  if (answer.key !== key) setAnswer(nothing);

  useEffect(() => {
    if (key === null) return;
    const number = ++requests.current;
    const take = (news: Partial<Answer<T>>) =>
      setAnswer((last) => (last.key === key && last.number < number ? { ...last, ...news, number } : last));
    fetch().then(
      (data) => take({ data, error: null }),
      (error: unknown) => take({ error: parseBrowserError(error) }),
    );
  }, [key, rev, reloads]);

  const reload = useCallback(() => setReloads((count) => count + 1), []);
  const change = useCallback(
    (next: SetStateAction<T>) => {
      const number = ++requests.current;
      setAnswer((last) => {
        if (last.key !== key) return last;
        return { key, number, data: next instanceof Function ? next(last.data!) : next, error: null };
      });
    },
    [key],
  );
  const { number, data, error } = answer.key === key ? answer : nothing;
  return { data, error, loading: key !== null && number === 0, reload, change };
};
