import { useState } from 'react';
import { ipcMessage } from '../kit/index.ts';

/** Whether a request is under way, and why the last one failed. */
export const useRequest = () => {
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string | null>(null);
  const send = async (request: () => Promise<void>) => {
    setBusy(true);
    setError(null);
    await request().catch((failure: unknown) => setError(ipcMessage(failure)));
    setBusy(false);
  };
  return { busy, error, send };
};
