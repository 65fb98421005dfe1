/** A text as an expression for the full-text index. Every term is quoted, so nothing in it acts as an operator. */
import { tokeniseText } from './tokens.ts';

/** 3,000 terms take 17 s over 100,000 facts, in one statement that no budget can cut short. */
const MAX_TERMS = 64;
const PREFIX_MIN_TOKEN_LEN = 3;

const firstDistinct = (terms: string[]) => [...new Set(terms)].slice(0, MAX_TERMS);

/** Words as the index keeps them: "max_retry_count" and "ação" are one each. */
const wholeWords = (text: string) => text.toLowerCase().match(/[\p{L}\p{M}\p{N}_]{2,}/gu) ?? [];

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
