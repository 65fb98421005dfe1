import type { ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { useRef, useState } from 'react';
import type { Scope } from './parts.tsx';

/**
 * The facts that a typed text finds among all, the best first; null without a text. A search holds the main process for a
 * moment, so one is under way at a time, and after it only the newest text is sent.
 */
export const useFactSearch = (scope: Scope) => {
  const [text, setText] = useState('');
  const [found, setFound] = useState<ContextFact[] | null>(null);
  const typed = useRef({ newest: '', isSearching: false });

  const search = async (asked: string) => {
    typed.current.isSearching = true;
    const answer = await evu.contextEngine.facts({ ...scope, text: asked }).catch(() => null); // what was found stays
    typed.current.isSearching = false;
    const { newest } = typed.current;
    if (newest !== asked && newest.trim()) void search(newest);
    if (newest === asked && answer) setFound(answer.facts);
  };

  const type = (next: string) => {
    setText(next);
    typed.current.newest = next;
    if (!next.trim()) setFound(null);
    else if (!typed.current.isSearching) void search(next);
  };
  return { text, type, found };
};
