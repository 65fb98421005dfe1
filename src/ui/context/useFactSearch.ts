import { useRef, useState } from 'react';
import type { Scope } from './parts.tsx';

/**
 * The ids of the facts that a typed text finds; null without a text. A search holds the main process for a moment, so one
 * is under way at a time, and after it only the newest text is sent.
 */
export const useFactSearch = (scope: Scope) => {
  const [text, setText] = useState('');
  const [matches, setMatches] = useState<ReadonlySet<string> | null>(null);
  const typed = useRef({ newest: '', isSearching: false });

  const search = async (asked: string) => {
    typed.current.isSearching = true;
    const query = { ...scope, text: asked, kinds: ['fact' as const], limit: 50, includeStale: true };
    const found = await evu.contextEngine.search(query).catch(() => null); // the last matches stay
    typed.current.isSearching = false;
    const { newest } = typed.current;
    if (newest !== asked && newest.trim()) void search(newest);
    if (newest === asked && found) setMatches(new Set(found.hits.map(({ id }) => id)));
  };

  const type = (next: string) => {
    setText(next);
    typed.current.newest = next;
    if (!next.trim()) setMatches(null);
    else if (!typed.current.isSearching) void search(next);
  };
  return { text, type, matches };
};
