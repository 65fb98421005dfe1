import { useCallback, useEffect, useRef, useState } from 'react';
import { ipcMessage } from '../kit/index.ts';

/** A run pushes in bursts, and each load is work for the process that also echoes the terminals. */
const RELOAD_MS = 250;

export type LoadState = 'loading' | 'ready' | 'error';
export type Subscribe = (changed: () => void) => () => void;

export interface LiveLoad<T> {
  /** Stays while a newer one loads, and when that fails. */
  data: T | null;
  state: LoadState;
  error: string | null;
  reload: () => void;
  /** Takes the answer to a change. Loads under way are older, and dropped. */
  adopt: (data: T) => void;
}

/** What `load` gives: asked again when it is another function, and when `subscribe` tells of a change. */
export const useLiveLoad = <T>(load: () => Promise<T>, subscribe: Subscribe): LiveLoad<T> => {
  const [{ data, error }, set] = useState<Pick<LiveLoad<T>, 'data' | 'error'>>({ data: null, error: null });
  const newest = useRef(0);
  const reload = useCallback(() => {
    const own = ++newest.current;
    load().then(
      (answer) => own === newest.current && set({ data: answer, error: null }),
      (failure: unknown) => own === newest.current && set((old) => ({ ...old, error: ipcMessage(failure) })),
    );
  }, [load]);
  const adopt = useCallback((answer: T) => {
    newest.current++;
    set({ data: answer, error: null });
  }, []);

  useEffect(() => {
    let pause: ReturnType<typeof setTimeout> | undefined;
    let isStale = false;
    const changed = () => {
      isStale = pause !== undefined;
      if (isStale) return;
      reload();
      pause = setTimeout(() => {
        pause = undefined;
        if (isStale) changed();
      }, RELOAD_MS);
    };
    reload();
    const unsubscribe = subscribe(changed);
    return () => {
      unsubscribe();
      clearTimeout(pause);
    };
  }, [reload, subscribe]);

  return { data, state: data !== null ? 'ready' : error === null ? 'loading' : 'error', error, reload, adopt };
};

export const useSchedulePush = (type: 'harness.updated' | 'journey.updated', scheduleId: string): Subscribe =>
  useCallback(
    (changed) => evu.bots.onEvent((event) => event.type === type && event.scheduleId === scheduleId && changed()),
    [type, scheduleId],
  );
