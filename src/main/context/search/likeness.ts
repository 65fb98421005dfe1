import { sum } from '../figures.ts';
import type { ContextStoreRead, FtsTable } from '../store/contract.ts';
import { anyOf, queryTokens } from './match.ts';

const MOST = 100;
/** Places in the index that are read for one text; 60,000 take 45 ms. The rare words come first. */
const MOST_PLACES = 10_000;

/**
 * Records that say the same as a long text. Their likeness is the weight of the words that they share, against that of all
 * its words: so it tells also whether the best of them is any good.
 */
export const likeText = (store: ContextStoreRead, workspaceId: string, text: string) => {
  const { records, holding } = store.countTerms(queryTokens(text));
  let places = 0;
  const rarest = [...holding].sort(([, a], [, b]) => a - b).filter(([, held]) => (places += held) <= MOST_PLACES);
  const match = anyOf(rarest.map(([term]) => term));
  const weightOf = (held: number) => Math.max(0, Math.log((records - held + 0.5) / (held + 0.5)));
  const whole = sum([...holding.values()].map((held) => weightOf(Math.max(1, held))));
  return (table: FtsTable): { id: string; likeness: number }[] =>
    whole > 0
      ? store.ftsQuery(table, match, workspaceId, MOST).map(({ id, bm25 }) => ({ id, likeness: -bm25 / whole }))
      : [];
};
