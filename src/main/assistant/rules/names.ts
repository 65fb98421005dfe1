import { anywhere, maybe, normalizeHalvekText, type Sentence, whole } from './text.ts';
import { ART, ART_WORDS } from './vocabulary.ts';

export const fuzzyKey = (name: string): string =>
  normalizeHalvekText(name)
    .replace(/[^a-z\d]+/g, ' ')
    .trim();

const score = (query: string, name: string): number => {
  if (!query || !name) return 0;
  if (name === query) return 100;
  if (name.startsWith(query)) return 80 + query.length / name.length;
  if (name.includes(query)) return 70 + query.length / name.length;
  if (query.includes(name)) return 60 + name.length / query.length;
  const [asked, own] = [query.split(' '), [...new Set(name.split(' '))]];
  const shared = asked.filter((word) => own.some((one) => (word.length < 3 ? one === word : one.startsWith(word))));
  return shared.length === 0 ? 0 : 30 + (20 * shared.length) / Math.max(asked.length, own.length);
};

/** One shared word is enough. Of equals, the earlier wins. */
export const fuzzyFindByName = <T extends { name: string }>(query: string, items: readonly T[]): T | null => {
  const key = fuzzyKey(query);
  let [best, highest]: [T | null, number] = [null, 0];
  for (const item of items) {
    const points = score(key, fuzzyKey(item.name));
    if (points > highest) [best, highest] = [item, points];
  }
  return best;
};

export const CALLED = maybe('called|named|chamado|chamada');
const NO_NAME = new Set(['', ...ART_WORDS.split('|')]);

/** "switch to checkout", or with a noun after it: "open the checkout project". */
export const matchBareName = (verbs: string, noun?: string) => {
  const match = whole(`(?<verb>${verbs}) ${ART}(?<name>[^,;]+)${noun ? ` ${noun}` : ''}`);
  return (sentence: Sentence) => {
    const found = match(sentence);
    return found && !NO_NAME.has(fuzzyKey(found.name!.raw)) ? { verb: found.verb!.text, name: found.name!.raw } : null;
  };
};

/** "open the project called checkout", else "open the checkout project". */
export const matchNounName = (verbs: string, noun: string) => {
  const nounFirst = anywhere(`^(?<verb>${verbs}) ${ART}${noun} ${CALLED}(?<name>.+)`);
  const nameFirst = matchBareName(verbs, noun);
  return (sentence: Sentence) => {
    const found = nounFirst(sentence);
    return found ? { verb: found.verb!.text, name: found.name!.raw } : nameFirst(sentence);
  };
};
