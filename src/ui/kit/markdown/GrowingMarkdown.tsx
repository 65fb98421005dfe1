import { useState } from 'react';
import { finishedLength } from './freeze.ts';
import { Markdown } from './Markdown.tsx';

/** A link or footnote that is defined elsewhere in the text. */
const DEFINITION = /\]:/;

interface GrowingMarkdownProps {
  text: string;
  /** Nothing more comes. */
  isWhole?: boolean;
}

/**
 * An answer that is being written: finished blocks are drawn once, as a long text takes seconds. At its end it is drawn
 * anew only when a block may need another one.
 */
export function GrowingMarkdown({ text, isWhole = false }: GrowingMarkdownProps) {
  const [seen, setSeen] = useState({ text: '', pieces: [] as string[], length: 0 });
  let now = seen;
  if (text !== seen.text) {
    const kept = text.startsWith(seen.text.slice(0, seen.length)) ? seen : { pieces: [], length: 0 };
    const tail = text.slice(kept.length);
    const finished = tail.slice(0, finishedLength(tail));
    now = { text, pieces: finished ? [...kept.pieces, finished] : kept.pieces, length: kept.length + finished.length };
    setSeen(now);
  }
  const pieces = isWhole && DEFINITION.test(text) ? [text] : [...now.pieces, text.slice(now.length)];
  return pieces.map((piece, at) => <Markdown key={at} text={piece} size="chat" />);
}
