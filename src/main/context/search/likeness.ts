import type { ContextEpisode, ContextFact } from '@halvek/shared/domain/contextEngine/knowledge';
import { stemsOf } from '../../common/stems.ts';
import { sum } from '../figures.ts';
import type { ContextStoreRead, FtsTable } from '../store/contract.ts';
import { anyOf, rarityIn } from './match.ts';

/** Of each kind, those that are read and compared. */
const MOST = 60;
/** Places in the index that are read for one text; 60,000 take 45 ms. The rare words come first. */
const MOST_PLACES = 10_000;
const MAX_WORDS = 64;
/** A shorter beginning is that of too many words. */
const MIN_PREFIX = 5;
/** A fact whose whole subject stands in the text is likely meant. */
const SUBJECT_WEIGHT = 0.2;

/** Two letters tell nothing of a long text. */
const wordsOf = (text: string) => new Map([...stemsOf(text)].filter(([stem]) => stem.length > 2));

/** Names from the code, such as "RETRY_LIMIT" and "CartTotal", which the index keeps whole. */
const codeNamesIn = (text: string) =>
  [...new Set(text.match(/[\p{L}\p{N}_]+/gu))]
    .filter((word) => /_|\p{Ll}\p{Lu}/u.test(word))
    .map((name) => name.toLowerCase());

const nameOf = (path: string) => path.slice(path.lastIndexOf('/') + 1).replace(/\.[^.]*$/, '');

/**
 * Finds the cards and facts that say the same as a long text, in whatever forms of its words. Their likeness is the weight
 * of the words that they share, against that of all its words: so it tells also whether the best of them is any good.
 */
export const likenessTo = (store: ContextStoreRead, workspaceId: string, text: string) => {
  const wanted = new Map([...wordsOf(text)].slice(0, 4 * MAX_WORDS));
  const names = codeNamesIn(text).slice(0, MAX_WORDS);
  const counts = store.countTerms([...wanted.values(), ...names]);
  const rarity = rarityIn(counts);
  const weights = new Map([...wanted].map(([stem, word]) => [stem, rarity(word)]));
  const whole = sum([...weights.values()]);
  const average = whole / wanted.size;

  let places = 0;
  const rarest = [...wanted, ...names.map((name) => [name, name] as const)]
    .map(([stem, word]) => ({ stem, word, held: counts.holding.get(word) ?? 0 }))
    .filter(({ word }) => rarity(word) > average / 2)
    .sort((a, b) => a.held - b.held)
    .filter(({ held }) => (places += held) <= MOST_PLACES)
    .slice(0, MAX_WORDS);
  const match = [
    anyOf(rarest.map(({ word }) => word)),
    anyOf(
      rarest.map(({ stem }) => stem).filter((stem) => stem.length >= MIN_PREFIX),
      ' *',
    ),
  ]
    .filter(Boolean)
    .join(' OR ');
  const find = (table: FtsTable) => store.ftsQuery(table, match, workspaceId, MOST);

  const sharedBy = (stems: string[]) => sum(stems.map((stem) => weights.get(stem) ?? 0));
  /** A long record shares some words with every text. */
  const likeness = (said: string) => {
    const stems = [...wordsOf(said).keys()];
    return stems.length > 0 ? (sharedBy(stems) / whole) * Math.sqrt(wanted.size / stems.length) : 0;
  };
  const shareOfSubject = (subject: string) => {
    const stems = [...wordsOf(subject).keys()];
    const shared = sharedBy(stems);
    return shared && shared / Math.max(shared, average * stems.length);
  };

  return {
    cards: (): { card: ContextEpisode; likeness: number }[] =>
      whole === 0
        ? []
        : find('episodes')
            .flatMap(({ id }) => store.getEpisode(id) ?? [])
            .filter(({ kind, outcome }) => kind === 'card' && outcome !== 'open')
            .map((card) => ({ card, likeness: likeness(`${card.title} ${card.description}`) }))
            .sort((a, b) => b.likeness - a.likeness),
    facts: (): { fact: ContextFact; likeness: number }[] =>
      whole === 0
        ? []
        : find('facts')
            .flatMap(({ id }) => store.getFact(id) ?? [])
            .map((fact) => {
              const { subject, statement, files } = fact;
              const said = likeness(`${subject} ${statement} ${files.map(({ path }) => nameOf(path)).join(' ')}`);
              return { fact, likeness: said + SUBJECT_WEIGHT * shareOfSubject(subject) };
            }),
  };
};
