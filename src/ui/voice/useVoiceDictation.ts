import { useEffect, useState } from 'react';
import { create } from 'zustand';
import { Dictation, idle } from './dictation.ts';

/** The dictations that hold a microphone or await their text. */
const useActiveDictations = create<{ active: ReadonlySet<Dictation> }>()(() => ({ active: new Set() }));

const setActive = (dictation: Dictation, isActive: boolean) =>
  useActiveDictations.setState(({ active }) => {
    if (active.has(dictation) === isActive) return {};
    const next = new Set(active);
    if (isActive) next.add(dictation);
    else next.delete(dictation);
    return { active: next };
  });

export const useAnyDictationActive = (): boolean => useActiveDictations(({ active }) => active.size > 0);

/**
 * A microphone button stops while recording, resets while transcribing, and starts otherwise. At "ready" its owner takes
 * the transcript and resets.
 */
export const useVoiceDictation = () => {
  const [view, setView] = useState(idle);
  const [dictation] = useState(
    () =>
      new Dictation((changed) => {
        setView(changed.view);
        setActive(changed, ['recording', 'transcribing'].includes(changed.view.state));
      }),
  );
  useEffect(() => dictation.reset, [dictation]); // with its owner goes the microphone
  const { start, stop, reset, setError } = dictation;
  return { ...view, start, stop, reset, setError };
};
