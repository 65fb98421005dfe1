import { useEffect } from 'react';
import { appendDictation } from './appendDictation.ts';
import { useVoiceDictation } from './useVoiceDictation.ts';

/** A dictation whose text goes to the end of a field. */
export const useDictationInto = (setText: (change: (text: string) => string) => void) => {
  const dictation = useVoiceDictation();
  const { state, transcript, reset } = dictation;
  useEffect(() => {
    if (state !== 'ready') return;
    setText((text) => appendDictation(text, transcript));
    reset();
  }, [state, transcript, reset, setText]);
  return dictation;
};
