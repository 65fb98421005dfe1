import { configure, getConfig } from '@testing-library/react';
import { loadMarkdown } from './kit/markdown/Markdown.tsx';

declare const setImmediate: (callback: () => void) => void;
declare const Buffer: { poolSize: number };

// The terminals' library reads its table from the start of a buffer's memory. In Node's shared pool other things stand
// there, with some of which it never ends.
Buffer.poolSize = 0;

await loadMarkdown(); // as the app does after its first screen

const nextTurn = setImmediate; // not that of a test with a clock of its own
const config = getConfig();
configure({
  // A screen is loaded when it first shows, which takes seconds on a busy machine.
  asyncUtilTimeout: 15_000,
  // What a test has just found may not listen to its store yet: React sees to that in its next turn. Of two changes made
  // before, the second would undo the first.
  asyncWrapper: (wait) => config.asyncWrapper(() => wait().finally(() => new Promise<void>(nextTurn))),
});
