import { useEffect } from 'react';
import type { DictationView } from '../voice/dictation.ts';
import { publishDictation, stopHalvekNarration } from './store.ts';

/** Has the orb show a dictation, and silences the narration that it would record. Without an owner it does nothing. */
export const usePublishedDictation = (owner: string | null, { state, analyser }: DictationView): void => {
  useEffect(() => {
    if (owner === null) return;
    if (state === 'recording') stopHalvekNarration();
    publishDictation(owner, state, analyser);
    return () => publishDictation(owner, 'idle', null);
  }, [owner, state, analyser]);
};
