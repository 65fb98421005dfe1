/** What the user and the maestro have told each other, for a maestro that was not there. */
import { z } from 'zod';

export const Said = z.object({
  from: z.enum(['user', 'maestro', 'board']), // on the board, the user answers one question, and others may stay open
  text: z.string(),
  at: z.number().optional(), // earlier versions did not keep it
  asks: z.boolean().optional(), // the user, who may answer long after
});
export type Said = z.infer<typeof Said>;

/** The user's words are the order, so they are kept whole. Only what the maestro has said may lose its beginning. */
const MAESTRO_LINE_LENGTH = 4000;
/**
 * So much of the newest that the maestro has said is told as it was kept, and so is its last question. Of each older line
 * only the end is.
 */
const MAESTRO_TOLD_WHOLE = 12_000;
const OLDER_LINE_LENGTH = 400;
const MOST_MAESTRO_LINES = 20;
/** Of those lines: they outlast what was said of the work since. */
const MOST_QUESTIONS = 5;
const MOST_USER_LINES = 100;

/** A question stands at the end, and the user's answer means nothing without it. */
const endOf = (text: string, max: number) =>
  text.length > max ? `…${text.slice(-max).replace(/^[\uDC00-\uDFFF]/, '')}` : text;

export const remember = (said: readonly Said[], { from, text, ...rest }: Said): Said[] => {
  const line = text.trim();
  if (!line) return [...said];
  const all = [...said, { from, text: from === 'maestro' ? endOf(line, MAESTRO_LINE_LENGTH) : line, ...rest }];
  const most = from === 'maestro' ? MOST_MAESTRO_LINES : MOST_USER_LINES;
  if (all.filter((one) => one.from === from).length <= most) return all;
  const questions = all.filter(({ asks }) => asks).slice(-MOST_QUESTIONS);
  return all.toSpliced(
    all.findIndex((one) => one.from === from && !questions.includes(one)),
    1,
  );
};

/** Leaves out the last words of the user when `next` holds them: they are told there. */
export const conversationText = (said: readonly Said[], next = ''): string => {
  const isToldNext = ({ from, text }: Said) => from !== 'maestro' && next.includes(text);
  const told = said.slice(0, said.findLastIndex((one) => !isToldNext(one)) + 1);
  if (told.length === 0) return '';
  let room = MAESTRO_TOLD_WHOLE;
  const question = told.findLast(({ asks }) => asks);
  const newestFirst = told.toReversed().map((one) => {
    if (one.from !== 'maestro') return `  user: ${one.text}`;
    room -= one.text.length;
    return `  you: ${room >= 0 || one === question ? one.text : endOf(one.text, OLDER_LINE_LENGTH)}`;
  });
  return ['Said since the brief, the newest last:', ...newestFirst.toReversed()].join('\n');
};
