import { MARKED_ROW } from '@halvek/adapters/specs';

/** An answer of one row has up to two notes below it, and a frame around the input line. */
const ANSWER_ROWS = 4;

const hasText = (row: string) => row.trim() !== '';

/**
 * Agents keep their input line at the bottom of the screen, far below a short answer. Gives the first row to show, so that
 * the last rows with text above that line are in view; null when they are where the screen ends. `room` rows can be seen.
 */
export const answerRow = (rows: readonly string[], room: number): number | null => {
  const bottom = rows.findLastIndex(hasText) + 1 - room;
  const input = rows.findLastIndex((row) => MARKED_ROW.test(row));
  if (input < bottom) return null; // an earlier prompt: the input line itself has scrolled away
  const texts = [...rows.keys()].slice(0, Math.max(0, input)).filter((row) => hasText(rows[row]!));
  const first = texts.at(-ANSWER_ROWS) ?? texts[0];
  if (first === undefined || first >= bottom) return null;
  if (input < first + room) return first;
  return Math.max(0, texts.findLast((row) => row < first + room)! + 1 - room);
};
