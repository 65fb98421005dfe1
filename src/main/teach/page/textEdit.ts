import type { TeachEdit } from '@halvek/shared/domain/teach/step';

interface Box {
  /** Its whole text was selected, or gone, before the last of the new one was typed. */
  isCleared: boolean;
  kind: 'lines' | 'line' | 'value'; // a value, such as a date or an address, is always meant as a whole
}

interface TextEdit {
  edit: TeachEdit;
  /** What stands between the old text and the added one: a line break, a comma, the mark of a list. */
  joint: string;
  /** What the person wrote. */
  typed: string;
}

/** What became of the text that a box held. It runs in the page: neither text leaves it. */
export const textEdit = (before: string, after: string, { isCleared, kind }: Box): TextEdit => {
  const whole = (edit: TeachEdit) => ({ edit, joint: '', typed: after });
  const kept = before.trimEnd();
  if (!kept.trim()) return whole('filled');
  // Its comma divides no list.
  const isAmount = (text: string) => /^[^\d,;|]{0,4}\d+([.,'\s]\d{3})*([.,]\d{1,2})?[^\d,;|]{0,4}$/.test(text);
  const isWhole = isCleared || (isAmount(kept) && isAmount(after));
  if (kind === 'value' || (kind === 'line' && isWhole)) return whole('replaced');

  const bare = (text: string) => text.replace(/[\s\u200B]+/g, '');
  if (bare(before) === bare(after)) return { edit: 'filled', joint: '', typed: '' }; // nothing has come of it

  if (after.startsWith(kept)) {
    const rest = after.slice(kept.length);
    const joint = /^[\s,;|]*(?:(?<=\n[^\S\n]*)[*+•-][^\S\n]+)?/.exec(rest)![0];
    if (joint && joint.length <= 20 && rest.length > joint.length)
      return { edit: 'added', joint, typed: rest.slice(joint.length) };
  }

  const lines = (text: string) => text.split('\n').flatMap((line) => line.trim() || []);
  const words = (text: string): string[] => text.match(/[\p{L}\p{N}]+/gu) ?? [];
  const isReplaced =
    kind === 'lines'
      ? isCleared && !lines(before).some((line) => lines(after).includes(line))
      : !/[,;|]/.test(kept) && !(words(kept).length > 1 && words(kept).every((word) => words(after).includes(word)));
  if (isReplaced) return whole('replaced');

  let [start, end] = [0, 0];
  while (start < before.length && before[start] === after[start]) start++;
  while (end < before.length - start && end < after.length - start && before.at(-1 - end) === after.at(-1 - end)) end++;
  // Whole words: a page repeats nothing less.
  const isInWord = (at: number) => /^\S\S$/.test(after.slice(Math.max(0, at - 1), at + 1));
  while (isInWord(start)) start--;
  while (end > 0 && isInWord(after.length - end)) end--;
  return { edit: 'changed', joint: '', typed: after.slice(start, after.length - end) };
};
