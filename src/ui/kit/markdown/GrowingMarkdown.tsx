import { useState } from 'react';
import { finishedLength } from './freeze.ts';
import { Markdown } from './Markdown.tsx';

/** An answer while it is being written: finished blocks are drawn once. Draw it whole at the end, for links by reference. */
export function GrowingMarkdown({ text }: { text: string }) {
  const [seen, setSeen] = useState({ text: '', pieces: [] as string[], length: 0 });
  let now = seen;
  if (text !== seen.text) {
    const kept = text.length >= seen.length ? seen : { pieces: [], length: 0 };
    const tail = text.slice(kept.length);
    const finished = tail.slice(0, finishedLength(tail));
    now = { text, pieces: finished ? [...kept.pieces, finished] : kept.pieces, length: kept.length + finished.length };
    setSeen(now);
  }
  return [...now.pieces, text.slice(now.length)].map((piece, at) => <Markdown key={at} text={piece} size="chat" />);
}
