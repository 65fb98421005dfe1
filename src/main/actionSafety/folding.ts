/** Any text as Latin words, however a page has disguised them; and the labels that are refused as they stand. */
import { CONFUSABLE_TO_LATIN } from './confusables.ts';

export const LABEL_MAX_CHARS = 256;
export const LABEL_TOO_LONG = 'label_too_long';
export const LABEL_ALPHABET = 'label_alphabet';

const INVISIBLE = /[\p{Cf}\p{Cc}\p{Default_Ignorable_Code_Point}\p{Variation_Selector}]/gu;
const OTHER_SPACE = /(?! )\p{White_Space}/gu;

export const distinct = <T>(values: T[]): T[] => [...new Set(values)];
/** The first thing that `find` finds. */
export const firstFound = <T, R>(values: Iterable<T>, find: (value: T) => R | undefined): R | undefined => {
  for (const value of values) {
    const found = find(value);
    if (found !== undefined) return found;
  }
  return undefined;
};

const withoutInvisible = (text: string): string => text.replace(INVISIBLE, '');
const spaced = (text: string, joined: boolean) => withoutInvisible(text.replace(OTHER_SPACE, joined ? '' : ' '));
const withoutMarks = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '');

export const toLatin = (text: string): string =>
  text.replace(/\P{ASCII}/gu, (character) => CONFUSABLE_TO_LATIN.get(character) ?? character);

/** `joined`: tabs, line breaks and odd spaces are taken to break a word, not to end it. */
export const canonical = (text: string, joined: boolean): string =>
  toLatin(withoutMarks(spaced(toLatin(spaced(text, joined)).normalize('NFKC'), joined)));

export const flatOf = (reading: string): string =>
  reading
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, ' ')
    .trim();

/** Camel case apart. The brand stays one word, or it would read as "pay". */
const splitOf = (reading: string) =>
  flatOf(reading.replaceAll('PayPal', 'Paypal').replace(/[a-z0-9](?=[A-Z])|[A-Z](?=[A-Z][a-z])/g, '$& '));

export type Fold = (text: string) => string;
export const foldFlat: Fold = (text) => flatOf(canonical(text, false));
export const foldSplit: Fold = (text) => splitOf(canonical(text, false));
export const foldFlatJoined: Fold = (text) => flatOf(canonical(text, true));
export const foldSplitJoined: Fold = (text) => splitOf(canonical(text, true));
export const ALL_FOLDS = [foldFlat, foldSplit, foldFlatJoined, foldSplitJoined];

export const foldsForMatch = (text: string): string[] => {
  const seen = withoutInvisible(text);
  const piped = seen.replace(/(?<=[\p{L}\p{N}\p{M}])[|!]+|(?<![|!])[|!]+(?=[\p{L}\p{N}])/gu, (run) =>
    'l'.repeat(run.length),
  );
  return distinct((piped === seen ? [text] : [text, piped]).flatMap((one) => ALL_FOLDS.map((fold) => fold(one))));
};

/** Makes equal what a reader confuses in ASCII itself. */
export const skeleton = (folded: string): string =>
  folded.replaceAll('0', 'o').replace(/[1i]/g, 'l').replaceAll('rn', 'm');
export const skeletonsForMatch = (text: string): string[] => distinct(foldsForMatch(text).map(skeleton));

/** The length of a label, when it is too long. */
export const labelTooLong = (text: string): number | undefined => {
  const { length } = Array.from(text);
  return length > LABEL_MAX_CHARS ? length : undefined;
};

/** The first code point that is neither Latin nor plain typography. */
export const labelAlphabetViolation = (text: string): number | undefined =>
  /[^ -~‘’“”…–—«»¡¿]/u.exec(withoutMarks(spaced(text, false)))?.[0].codePointAt(0);

export const codePointTag = (codePoint: number): string => `U+${codePoint.toString(16).toUpperCase().padStart(4, '0')}`;

/** Why a label cannot be judged by its words, if so. */
export const labelRefusal = (label: string) => {
  const length = labelTooLong(label);
  if (length !== undefined) return { refusal: LABEL_TOO_LONG, term: `${length} chars` } as const;
  const stranger = labelAlphabetViolation(label);
  return stranger === undefined ? undefined : ({ refusal: LABEL_ALPHABET, term: codePointTag(stranger) } as const);
};

const LATIN_LETTER = /[\p{L}&&\p{scx=Latin}]/v;
/** The scripts of East Asia are rightly mixed with Latin. */
const FOREIGN_LETTER =
  /[\p{L}--[\p{scx=Latin}\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{scx=Bopomofo}\p{scx=Hangul}\p{sc=Common}\p{sc=Inherited}]]/v;

export const mixedScriptWord = (text: string): string | undefined =>
  withoutInvisible(text)
    .match(/[\p{L}\p{M}\p{N}]+/gu)
    ?.find((word) => LATIN_LETTER.test(word) && FOREIGN_LETTER.test(word));
