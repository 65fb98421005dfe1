import { useCallback, useState } from 'react';
import { ipcMessage } from './errors.ts';

export interface Action {
  busy: boolean;
  /** Why the last one failed. */
  error: string | null;
  /** Resolves to whether it worked. */
  run: (work: () => Promise<unknown>) => Promise<boolean>;
  clearError: () => void;
}

/** For a view whose controls wait while one of them is at work. */
export const useAction = (): Action => {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const run = useCallback(async (work: () => Promise<unknown>) => {
    setBusy(true);
    setError(null);
    try {
      await work();
      return true;
    } catch (failure) {
      setError(ipcMessage(failure));
      return false;
    } finally {
      setBusy(false);
    }
  }, []);
  const clearError = useCallback(() => setError(null), []);
  return { busy, error, run, clearError };
};
