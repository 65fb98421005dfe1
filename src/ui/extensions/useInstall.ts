import { installFailureInEnglish } from '@halvek/shared/texts/installFailures';
import { useState } from 'react';
import { useLocale } from '../texts.ts';
import type { Outcome } from './parts.tsx';

/** Puts what an installer has said into the person's language. */
export const useInstallerWords = () => (useLocale() === 'en' ? installFailureInEnglish : (text: string) => text);

/** One install at a time, and how the last one ended. */
export const useInstall = (describeFailure: (error: unknown) => string) => {
  const [busy, setBusy] = useState(false);
  const [outcome, setOutcome] = useState<Outcome | null>(null);
  const words = useInstallerWords();
  const install = async (work: () => Promise<Outcome | null>) => {
    if (busy) return;
    setBusy(true);
    setOutcome(null);
    setOutcome(await work().catch((error: unknown) => ({ ok: false, text: words(describeFailure(error)) })));
    setBusy(false);
  };
  return { busy, outcome, install, forget: () => setOutcome(null) };
};
