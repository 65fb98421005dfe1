import remarkGfm from 'remark-gfm';
import remarkParse from 'remark-parse';
import { unified } from 'unified';

const parser = unified().use(remarkParse).use(remarkGfm).freeze();

/** A shorter tail is drawn faster than it is looked through. */
const TAIL_UNITS = 400;

/**
 * How much of the start of a growing text can no longer change: all but its last two blocks, as the last may yet join the
 * one before it. Cutting at blank lines would break code fences and lists.
 */
export const finishedLength = (tail: string): number => {
  if (tail.length < TAIL_UNITS) return 0;
  const blocks = parser.parse(tail).children;
  if (blocks.length < 3) return 0;
  return tail.lastIndexOf('\n', blocks.at(-2)!.position!.start.offset) + 1; // with the block's indent
};
