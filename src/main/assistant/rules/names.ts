import { anywhere, maybe, normalizeHalvekText, type Sentence, whole } from './text.ts';
import { ART, ART_WORDS } from './vocabulary.ts';

export const fuzzyKey = (name: string): string =>
  normalizeHalvekText(name)
    .replace(/[^a-z\d]+/g, ' ')
    .trim();

/** They are said around a name, or belong to many. */
const EMPTY_WORDS = new Set(
  (
    `${ART_WORDS}|about|called|named|for|from|in|of|on|to|with|and|mission|project|squad|team` +
    '|sobre|chamado|chamada|com|da|das|de|do|dos|em|na|no|para|pra|que|e|missao|projeto|equipe'
  ).split('|'),
);
/** "payments" and "payment" are the same word to somebody who speaks. */
export const wordsOf = (name: string): string[] =>
  fuzzyKey(name)
    .split(' ')
    .flatMap((word) => (EMPTY_WORDS.has(word) ? [] : word.replace(/(?<=...)s$/, '')));

/** The one with this name. Else all that share the most whole words with it: who acts on one of several must ask. */
export const fuzzyFindAll = <T extends { name: string }>(query: string, items: readonly T[]): T[] => {
  const key = fuzzyKey(query);
  const same = items.filter(({ name }) => key && fuzzyKey(name).replaceAll(' ', '') === key.replaceAll(' ', ''));
  if (same.length > 0) return same;
  const asked = new Set(wordsOf(query));
  const shared = items.map(({ name }) => asked.intersection(new Set(wordsOf(name))).size);
  const most = Math.max(1, ...shared);
  return items.filter((_, at) => shared[at] === most);
};

/** Nothing else was said, so no other can be meant. */
export const isNamed = (query: string, { name }: { name: string }): boolean =>
  new Set(wordsOf(query)).isSubsetOf(new Set(wordsOf(name)));

/** null also where several fit as well. */
export const fuzzyFindByName = <T extends { name: string }>(query: string, items: readonly T[]): T | null => {
  const [found, other] = fuzzyFindAll(query, items);
  return found && !other ? found : null;
};

export const CALLED = maybe('called|named|chamado|chamada|about the|about|sobre [ao]|sobre');
const NO_NAME = new Set(['', ...ART_WORDS.split('|')]);

/** "switch to checkout", or with a noun after it: "open the checkout project". */
export const matchBareName = (verbs: string, noun?: string) => {
  const match = whole(`(?<verb>${verbs}) ${ART}(?<name>[^,;]+)${noun ? ` ${noun}` : ''}`);
  return (sentence: Sentence) => {
    const found = match(sentence);
    return found && !NO_NAME.has(fuzzyKey(found.name!.raw)) ? { verb: found.verb!.text, name: found.name!.raw } : null;
  };
};

/** "open the project called checkout". */
export const matchNameAfter = (verbs: string, noun: string) => {
  const match = anywhere(`^(?<verb>${verbs}) ${ART}${noun} ${CALLED}(?<name>.+)`);
  return (sentence: Sentence) => {
    const found = match(sentence);
    return found && { verb: found.verb!.text, name: found.name!.raw };
  };
};

/** Either way. */
export const matchNounName = (verbs: string, noun: string) => {
  const [after, before] = [matchNameAfter(verbs, noun), matchBareName(verbs, noun)];
  return (sentence: Sentence) => after(sentence) ?? before(sentence);
};
