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

/** Recordings whose owners have gone before they were text, by what they call them. */
const left = new Map<string, Blob>();

/**
 * A microphone button stops while recording, resets while transcribing, and starts otherwise. At "ready" its owner takes
 * the transcript and resets. With a name, a recording that is no text yet waits for the next owner who has it too.
 */
export const useVoiceDictation = (name?: string) => {
  const [view, setView] = useState(idle);
  const [dictation] = useState(
    () =>
      new Dictation((changed) => {
        setView(changed.view);
        setActive(changed, ['recording', 'transcribing'].includes(changed.view.state));
      }),
  );
  useEffect(() => {
    const recording = name === undefined ? undefined : left.get(name);
    if (recording) void dictation.transcribe(recording);
    return () => {
      if (name !== undefined && dictation.recording) left.set(name, dictation.recording);
      else if (name !== undefined) left.delete(name);
      dictation.reset(); // with its owner goes the microphone
    };
  }, [dictation, name]);
  const { start, stop, reset, retry, setError } = dictation;
  return { ...view, start, stop, reset, retry, setError };
};
