import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { type BridgeError, parseBrowserError } from '../../kit/index.ts';
import { useEvolution } from './store.ts';

interface Answer<T> {
  key: string;
  /** The number of its request. */
  number: number;
  data: T | null;
  error: BridgeError | null;
}

/**
 * Reads again when `rev` rises, and shows what it has meanwhile, also after a failure. With another `key` it begins
 * empty; with null it reads nothing. `loading` holds until the first answer for a key.
 */
export const useQuery = <T>(key: string | null, fetcher: () => Promise<T>, rev = 0) => {
  const [answer, setAnswer] = useState<Answer<T> | null>(null);
  const [reloads, setReloads] = useState(0);
  const requests = useRef(0);
  const fetch = useEffectEvent(fetcher);
  const take = useEffectEvent((next: Answer<T>) => {
    if (next.key !== key) return;
    setAnswer((last) => {
      if (last?.key !== key) return next;
      return last.number > next.number ? last : { ...next, data: next.data ?? last.data };
    });
  });

  useEffect(() => {
    if (key === null) return;
    const number = ++requests.current;
    fetch().then(
      (data) => take({ key, number, data, error: null }),
      (error) => take({ key, number, data: null, error: parseBrowserError(error) }),
    );
  }, [key, rev, reloads]);

  if (answer && answer.key !== key) setAnswer(null);
  const { data = null, error = null } = answer?.key === key ? answer : {};
  return { data, error, loading: key !== null && !data && !error, reload: () => setReloads((count) => count + 1) };
};

/** Read again whenever the selected agent has changed. */
export const useAgentQuery = <T>(key: string | null, fetcher: () => Promise<T>) =>
  useQuery(
    key,
    fetcher,
    useEvolution(({ agentRev }) => agentRev),
  );

/** Asks nothing unless there are two versions. */
export const useComparison = (fromVersionId: string | undefined, toVersionId: string | undefined) =>
  useAgentQuery(
    fromVersionId && toVersionId && fromVersionId !== toVersionId ? `compare:${fromVersionId}:${toVersionId}` : null,
    () => evu.evolution.compare({ fromVersionId: fromVersionId!, toVersionId: toVersionId! }),
  );
