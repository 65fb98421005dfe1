/** How the tokens of a briefing are shared, and how a text is cut to fit. */
import {
  BRIEFING_BUDGET_MAX,
  BRIEFING_BUDGET_MIN,
  BRIEFING_SECTION_SHARES,
  type BriefingSectionId,
} from '@halvek/shared/domain/contextEngine/briefing';
import { cutText } from '@halvek/shared/values';
import { share, sum } from '../figures.ts';

/** The sections that give way to a predecessor's progress. */
const ELASTIC_SECTIONS: readonly BriefingSectionId[] = ['CONVENTIONS', 'PITFALLS', 'PRIOR_ART', 'RELATED_FILES'];
const MARKER = '\n… (truncated)';

export const clampBudget = (tokens: number): number =>
  Number.isFinite(tokens)
    ? Math.min(BRIEFING_BUDGET_MAX, Math.max(BRIEFING_BUDGET_MIN, Math.trunc(tokens)))
    : BRIEFING_BUDGET_MIN;

/** Tokens for each section, by the largest remainder. */
export const allocate = (pool: number, ids: readonly BriefingSectionId[]): Map<BriefingSectionId, number> => {
  const tokens = Math.max(0, Math.trunc(pool));
  const sumOf = (some: readonly BriefingSectionId[]) => sum(some.map((id) => BRIEFING_SECTION_SHARES[id]));
  const elastic = ids.includes('PRIOR_PROGRESS') ? ids.filter((id) => ELASTIC_SECTIONS.includes(id)) : ids;
  const rest = Math.max(0, 1 - sumOf(ids.filter((id) => !elastic.includes(id))));
  const exact = ids.map((id) => {
    const raw = BRIEFING_SECTION_SHARES[id];
    return { id, value: tokens * (elastic.includes(id) ? rest * share(raw, sumOf(elastic)) : raw) };
  });
  const left = tokens - sum(exact.map(({ value }) => Math.floor(value)));
  const raised = exact.toSorted((a, b) => (b.value % 1) - (a.value % 1)).slice(0, left);
  return new Map(exact.map((one) => [one.id, Math.floor(one.value) + Number(raised.includes(one))]));
};

/** What short sections leave of their tokens goes to those that need more: first to the task, then to all alike. */
export const lendUnused = (
  shares: ReadonlyMap<BriefingSectionId, number>,
  needOf: (id: BriefingSectionId) => number,
): Map<BriefingSectionId, number> => {
  let [left, sharesLeft] = [sum([...shares.values()]), sum([...shares.values()])];
  const lent = new Map<BriefingSectionId, number>();
  const task = shares.get('TASK') ?? 0;
  if (task > 0) {
    const spare = sum([...shares].map(([id, share]) => Math.max(0, share - needOf(id))));
    lent.set('TASK', Math.max(task, Math.min(needOf('TASK'), task + spare)));
    left -= Math.min(needOf('TASK'), lent.get('TASK')!);
    sharesLeft -= task;
  }
  const others = [...shares].filter(([id]) => !lent.has(id));
  for (const [id, share] of others.sort(([a, x], [b, y]) => needOf(a) / x - needOf(b) / y)) {
    const tokens = sharesLeft > 0 ? Math.min(needOf(id), Math.floor((left * share) / sharesLeft)) : 0;
    lent.set(id, Math.max(share, tokens));
    left -= tokens;
    sharesLeft -= share;
  }
  return lent;
};

/** Ends at a word or line where there is one, and says that it was cut. */
export const truncateToChars = (text: string, maxChars: number): { text: string; truncated: boolean } => {
  if (text.length <= Math.max(0, maxChars)) return { text, truncated: false };
  const start = cutText(text, Math.max(0, maxChars - MARKER.length));
  const gap = Math.max(start.lastIndexOf('\n'), start.lastIndexOf(' '));
  const kept = (gap > 0 ? start.slice(0, gap) : start).trimEnd();
  return { text: kept && kept + MARKER, truncated: true };
};

/** Keeps whole lines, as half a rule can say the opposite; when not even the first one fits, it is cut like any text. */
export const truncateList = (text: string, maxChars: number): { text: string; truncated: boolean } => {
  if (text.length <= Math.max(0, maxChars)) return { text, truncated: false };
  const end = text.lastIndexOf('\n', maxChars - MARKER.length);
  return end > 0 ? { text: text.slice(0, end) + MARKER, truncated: true } : truncateToChars(text, maxChars);
};
