/** Whether the person has asked for something to be done at a pane, shown by a quote of what they have written. */
import { commentsIn } from '../../browser/comments/pins.ts';
import { plainWords, readReply } from '../../common/consent.ts';
import type { Said } from './conversation.ts';

/** Told to the maestro in the person's place. */
export const CLOSE_CONFIRMED =
  'The user confirmed closing the mission (Close mission button). Call mission_finish now with a short summary.';

/** In place of a text, when there are only files. */
export const ONLY_FILES = '(No message text — see the attached files below.)';

/** Without what the app adds: the list of attached files, and the text of a page on which they have commented. */
export const writtenIn = (message: string): string => {
  if (message === CLOSE_CONFIRMED) return '';
  return commentsIn(message) ?? message.split('\n\n[USER ATTACHMENTS]\n')[0]!.replace(ONLY_FILES, '');
};

/** Less of a sentence may be any words that stand in it. In other scripts, words can't be counted. */
const SAYS_ENOUGH = /(?:\S+ ){2}\S|[\p{L}--\p{Script=Latin}]{3}/v;
const NEGATION = 'dont|don t|do not|never|nao|nunca';
const IS_NEGATED = new RegExp(String.raw`\b(?:${NEGATION}|not|without|nem|sem)\b`);
const FORBIDS = new RegExp(String.raw`^(?:please |por favor )?(?:${NEGATION})\b[^|]*$`);
/** Also what runs in one. */
const ABOUT_A_PANE = /\b(?:pane|terminal|shell|console|agent|server|process|painel|servidor)/;

const isOrderIn = (text: string, words: string): boolean => {
  const clauses = `|${text
    .split(/[.,;:!?\n…–—]+/)
    .map((clause) => ` ${plainWords(clause)} `)
    .join('|')}|`;
  const quote = new RegExp(`(?<= )${words.replaceAll(' ', ' [| ]*')}(?= )`, 'g');
  return [...clauses.matchAll(quote)].some(({ index, 0: found }) => {
    const before = clauses.slice(clauses.lastIndexOf('|', index) + 1, index);
    const isWhole = before.trim() === '' && clauses.startsWith(' |', index + found.length);
    return (isWhole || SAYS_ENOUGH.test(words)) && !IS_NEGATED.test(before) && !FORBIDS.test(found);
  });
};

/** Whether these words are their last message, and answer what the maestro has asked about a pane: "yes" says just that. */
const isAnswer = (said: readonly Said[], words: string): boolean => {
  const at = said.findLastIndex(({ from }) => from === 'user');
  if (at < 0 || plainWords(writtenIn(said[at]!.text)) !== words) return false;
  const since = said.slice(0, at).findLastIndex(({ from }) => from === 'user') + 1;
  const asked = said.slice(since, at).filter(({ from, text }) => from === 'maestro' && text.includes('?'));
  return asked.some(({ text }) => ABOUT_A_PANE.test(plainWords(text)));
};

/** `written`: the brief and the answers on cards. */
export const hasAskedFor = (quote: string, said: readonly Said[], written: readonly string[]): boolean => {
  const words = plainWords(quote);
  const consent = readReply(words);
  if (!words || consent?.has('no')) return false;
  if (isAnswer(said, words)) return true;
  const messages = said.flatMap(({ from, text }) => (from === 'user' ? text : []));
  return !consent && [...written, ...messages].some((text) => isOrderIn(writtenIn(text), words));
};
