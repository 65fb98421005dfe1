import { useEffect, useRef } from 'react';
import { useVoiceDictation } from './useVoiceDictation.ts';

/** A dictation whose text is handed over as soon as it is there. */
export const useDictation = (take: (said: string) => void, name?: string) => {
  const dictation = useVoiceDictation(name);
  const { state, transcript, reset } = dictation;
  const latest = useRef(take);
  useEffect(() => {
    latest.current = take;
  });
  useEffect(() => {
    if (state !== 'ready') return;
    reset();
    latest.current(transcript);
  }, [state, transcript, reset]);
  return dictation;
};
