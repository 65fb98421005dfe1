/** A text as an expression for the full-text index. Every term is quoted, so nothing in it acts as an operator. */
import { tokeniseText } from './tokens.ts';

/** 3,000 terms take 17 s over 100,000 facts, in one statement that no budget can cut short. */
const MAX_TERMS = 64;
const PREFIX_MIN_TOKEN_LEN = 3;

const firstDistinct = (terms: string[]) => [...new Set(terms)].slice(0, MAX_TERMS);

/** A word as the index keeps it: "max_retry_count" and "ação" are one each. */
const WORD = /[\p{L}\p{M}\p{N}_]{2,}/gu;
const wholeWords = (text: string) => text.toLowerCase().match(WORD) ?? [];

export const queryTokens = (text: string): string[] => firstDistinct(tokeniseText(text));

export const anyOf = (terms: string[], suffix = ''): string =>
  firstDistinct(terms)
    .map((term) => `"${term}"${suffix}`)
    .join(' OR ');

export const toMatchExpression = (text: string): string =>
  anyOf([...tokeniseText(text), ...(text.toLowerCase().match(/[a-z\d]{2,}/g) ?? []), ...wholeWords(text)]);

export const toPrefixMatchExpression = (text: string): string => {
  const ofOtherScripts = wholeWords(text).filter((word) => /\W/.test(word));
  return anyOf(
    [...tokeniseText(text), ...ofOtherScripts].filter((term) => term.length >= PREFIX_MIN_TOKEN_LEN),
    ' *',
  );
};

/** How many records the index holds, and how many of them hold each term. */
export interface TermCounts {
  records: number;
  holding: ReadonlyMap<string, number>;
}

/** The terms of a text. A part of a compound, such as "parse" in "parseXMLFile", has the whole of it as `of`. */
const termsOf = (text: string) => {
  const terms = new Map<string, { of: string; parts: number } | null>();
  for (const word of text.match(WORD) ?? []) {
    const whole = word.toLowerCase();
    const parts = /\W/.test(word) ? [] : tokeniseText(word);
    if (parts.length > 1)
      for (const part of parts) if (!terms.has(part)) terms.set(part, { of: whole, parts: parts.length });
    terms.set(whole, null);
  }
  return terms;
};

/** Against the most telling term. What weighs less stands in too many records to tell them apart. */
const LEAST_WEIGHT = 1 / 12;
const MAX_TELLING_TERMS = 24;

/**
 * A young index holds too few records to know a rare word from a common one. Until its own figures prevail, it counts as if
 * it had this many more, in which short words are common and long ones rare, as they are in most languages.
 */
const ASSUMED_RECORDS = 200;
const assumedShare = (term: string) => Math.min(0.5, 4 / 2 ** term.length);

/** What a term tells of the records that hold it; 0 for one that half of them hold. */
export const rarityIn =
  ({ records, holding }: TermCounts) =>
  (term: string): number => {
    const all = records + ASSUMED_RECORDS;
    const held = (holding.get(term) ?? 0) + ASSUMED_RECORDS * assumedShare(term);
    return Math.max(0, Math.log((all - held) / held));
  };

/**
 * The terms of a text by what they tell: in `telling` each is repeated by its weight, as the index adds up the ranks of all
 * that it is given. It weighs rare words more by itself, but too little: the "when", "there" and "not" of a question
 * together outdid the two words that mattered.
 */
export const weighTerms = (
  text: string,
  count: (terms: string[]) => TermCounts,
): { telling: string; lesser: string } => {
  const asked = [...termsOf(text)].slice(0, MAX_TERMS);
  const counts = count(asked.map(([term]) => term));
  const { holding } = counts;
  const terms = asked.filter(([term]) => holding.get(term));
  const rarity = rarityIn(counts);
  const highest = Math.max(...terms.map(([term]) => rarity(term)));
  const weigh = (term: string) => (highest > 0 ? (rarity(term) / highest) ** 2 : 1);
  const weighed = terms
    .map(([term, compound]) => ({
      term,
      // The exact word stands above all of its parts together.
      weight: compound && holding.get(compound.of) ? weigh(compound.of) / (2 * compound.parts) : weigh(term),
    }))
    .sort((a, b) => b.weight - a.weight);
  const telling = weighed.filter(({ weight }) => weight >= LEAST_WEIGHT).slice(0, MAX_TELLING_TERMS);
  const unit = 0.99 * (telling.at(-1)?.weight ?? 1);
  return {
    telling: telling
      .flatMap(({ term, weight }) => Array<string>(Math.floor(weight / unit)).fill(`"${term}"`))
      .join(' OR '),
    lesser: anyOf(weighed.slice(telling.length).map(({ term }) => term)),
  };
};
