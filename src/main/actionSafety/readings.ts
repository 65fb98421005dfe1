/** Finds words that were run together, spaced apart, or spelled with digits and signs. */
import { CONFUSABLE_TO_LATIN } from './confusables.ts';
import { canonical, distinct, firstFound, flatOf, skeleton } from './folding.ts';

export type Matcher = (text: string) => string | undefined;

const COLLAPSE_LOOKALIKES: Record<string, string> = {
  0: 'o',
  1: 'l',
  3: 'e',
  4: 'a',
  5: 's',
  7: 't',
  $: 's',
  '@': 'a',
};
const LOOKALIKE = /[013457$@]/g;
const STROKE = /[|!/\\]/g;
/** A shorter term would be found inside of harmless words: "pay" in "Display". */
const COLLAPSED_MIN_LETTERS = 5;
const COLLAPSED_REWRITES = [
  ['cl', 'd'],
  ['vv', 'w'],
  ['nn', 'm'],
] as const;

const asLetters = (text: string) => text.replace(LOOKALIKE, (sign) => COLLAPSE_LOOKALIKES[sign]!);
const lettersOf = (text: string) => asLetters(text).replace(/[^a-z]/g, '');
export const collapseLetters = (text: string): string => lettersOf(canonical(text, true).toLowerCase());

const collapsedReadings = (text: string): string[] => {
  const lower = canonical(text, true).toLowerCase();
  const rewrite = (base: string, [from, to]: readonly [string, string]) => base.replaceAll(from, to);
  const readings = [lower, lower.replace(STROKE, 'l')]
    .map((one) => lettersOf(one).replaceAll('i', 'l'))
    .flatMap((base) => [
      base,
      COLLAPSED_REWRITES.reduce(rewrite, base),
      ...COLLAPSED_REWRITES.map((rule) => rewrite(base, rule)),
    ]);
  return distinct(readings.map(skeleton));
};

/** Finds a long term anywhere in the letters of a text, also within a word or across several. */
export const collapsedMatcher = (terms: readonly string[]): Matcher => {
  const forms = terms
    .map((term) => ({ term, letters: collapseLetters(term) }))
    .filter(({ letters }) => letters.length >= COLLAPSED_MIN_LETTERS)
    .map(({ term, letters }) => ({ term, form: skeleton(letters) }));
  return (text) =>
    firstFound(collapsedReadings(text), (reading) => forms.find(({ form }) => reading.includes(form))?.term);
};

const SINGLE = '[a-z013457$@|!]';
/** Between two characters that stand alone: with a wide gap taken as the end of a word, and without. */
const GAPS = [' ', ' +'].map((gap) => new RegExp(`(?<=(?:^| )${SINGLE})${gap}(?=${SINGLE}(?: |$))`, 'g'));
const WITHIN_WORD = /(?<=[a-z])[-._/\\'’*+~:;,()|!]+(?=[a-z])/g;

/** "D e l e t e", "d.e.l.e.t.e" and "De-lete" each read "delete". */
export const wordReadings = (text: string): string[] => {
  const inWords = (words: string, change: (word: string) => string) =>
    words.replace(/[^ ]+/g, (word) => (/[a-z]/.test(word) ? change(word) : word));
  const readings = [false, true].flatMap((joined) =>
    GAPS.flatMap((gap) => {
      const plain = inWords(canonical(text, joined).toLowerCase().replace(gap, ''), asLetters);
      return [inWords(plain, (word) => word.replace(/[|!]/g, 'l')), plain];
    }),
  );
  return distinct(readings.map((reading) => flatOf(reading.replace(WITHIN_WORD, ''))));
};

const SPAN_MULTI: Record<string, string[]> = { m: ['m', 'rn', 'nn'], d: ['d', 'cl'], w: ['w', 'vv'] };
/** Signs that look like a letter get through the folding as private characters: they may be that letter, or nothing. */
const SPAN_MARKER_BASE = 0xe000;
const markSpanPunct = (text: string) =>
  text.replace(/[^\p{ASCII}\p{L}]/gu, (sign) => {
    const letter = CONFUSABLE_TO_LATIN.get(sign)?.toLowerCase() ?? '';
    return /^[a-z]$/.test(letter) ? String.fromCharCode(SPAN_MARKER_BASE + letter.charCodeAt(0) - 97) : sign;
  });

/** Small letters must be matched, capitals may. */
const spanTokenPattern = (token: string) =>
  token
    .replace(STROKE, 'L')
    .replace(LOOKALIKE, (sign) => COLLAPSE_LOOKALIKES[sign]!.toUpperCase())
    .replace(/[\ue000-\ue019]/g, (marker) => String.fromCharCode(marker.charCodeAt(0) - SPAN_MARKER_BASE + 65))
    .replace(/[^a-zA-Z]/g, '')
    .replaceAll('i', 'l')
    .replaceAll('I', 'L');

const spanSpellings = (letters: string): string[] =>
  Array.from(letters.replaceAll('i', 'l')).reduce(
    (starts, letter) => starts.flatMap((start) => (SPAN_MULTI[letter] ?? [letter]).map((end) => start + end)),
    [''],
  );

/** Whether whole tokens in a row spell it. */
const spanHit = (tokens: string[], spelling: string): boolean => {
  let positions: number[] = [];
  return tokens.some((token) => {
    positions = [0, ...positions];
    for (const character of token) {
      const letter = character.toLowerCase();
      const advanced = positions.filter((at) => spelling[at] === letter).map((at) => at + 1);
      positions = distinct(character === letter ? advanced : [...positions, ...advanced]);
    }
    return positions.includes(spelling.length);
  });
};

/** Finds the terms that are too short for `collapsedMatcher`: "P a y", "Dr op", "W1pe". */
export const spanMatcher = (terms: readonly string[]): Matcher => {
  const short = terms
    .map((term) => ({ term, letters: collapseLetters(term) }))
    .filter(({ letters }) => letters && letters.length < COLLAPSED_MIN_LETTERS)
    .map(({ term, letters }) => ({ term, spellings: spanSpellings(letters) }));
  return (text) =>
    firstFound([false, true], (joined) => {
      const pieces = canonical(markSpanPunct(text), joined).toLowerCase().split(/\s+/);
      const tokens = pieces.map(spanTokenPattern).filter(Boolean);
      return short.find(({ spellings }) => spellings.some((spelling) => spanHit(tokens, spelling)))?.term;
    });
};
