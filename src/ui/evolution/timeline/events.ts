import type { EvolutionEvent } from '@halvek/shared/domain/evolution/candidate';
import { textOr } from '../../texts.ts';
import type { Lookup } from '../texts.ts';

/** The kind that each keeps. */
export const FILTER_KINDS = {
  all: null,
  promotions: 'promoted',
  rejections: 'rejected',
  rollbacks: 'rolled_back',
  approvals: 'approved',
} as const;
export type TimelineFilter = keyof typeof FILTER_KINDS;

/** Newest first. */
export interface Page {
  events: EvolutionEvent[];
  hasMore: boolean;
}

export const filterEvents = (events: readonly EvolutionEvent[], filter: TimelineFilter): EvolutionEvent[] =>
  events.filter(({ kind }) => filter === 'all' || kind === FILTER_KINDS[filter]);

/** The local midnight; by the calendar, as not every day has 24 hours. */
export const dayStart = (at: number, daysBack = 0): number => {
  const date = new Date(at);
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() - daysBack).getTime();
};

export const nameOfDay = (day: number, now = Date.now()): 'today' | 'yesterday' | null =>
  day === dayStart(now) ? 'today' : day === dayStart(now, 1) ? 'yesterday' : null;

/** The events of the second list that the first lacks. */
export const eventsBeyond = (known: readonly EvolutionEvent[], others: readonly EvolutionEvent[]): EvolutionEvent[] => {
  const ids = new Set(known.map(({ id }) => id));
  return others.filter(({ id }) => !ids.has(id));
};

export const mergeOlder = (held: Page, older: Page): Page => ({
  events: [...held.events, ...eventsBeyond(held.events, older.events)],
  hasMore: older.hasMore,
});

/** What a new first page pushes out stays. When the two do not meet, events lie between: then it begins anew. */
export const mergeNewest = (held: Page, first: Page): Page =>
  eventsBeyond(held.events, first.events).length === first.events.length ? first : mergeOlder(first, held);

export const eventReason = ({ data: { reason } }: EvolutionEvent): string | null =>
  typeof reason === 'string' && reason.trim() ? reason : null;

/** As it is stored, with the screen's words in place of the stored codes. */
export const eventMessage = ({ message }: EvolutionEvent, t: Lookup): string =>
  message
    .replace(/\b[A-Z_]{5,}\b/g, (status) => textOr(t, `evolution.status.${status}`, status))
    .replace(/\bverdict (\w+)/, (stored, verdict) => textOr(t, `evolution.detail.verdict.${verdict}`, stored));
