import { carriedTokens } from '@halvek/shared/domain/pane';
import type { ClaudeBilling } from '@halvek/shared/domain/subscriptionUsage';
import { emptyContextBucket, type PaneUsage } from '../frame/usage/index.ts';
import { useApp } from '../store/app.ts';
import type { Lookup } from '../texts.ts';

export const capitalised = (word: string): string => word.charAt(0).toUpperCase() + word.slice(1);

/** Of all panes that there are and that there were, and of the bots. What a script only played was never paid. */
export const usePaneUsage = (): PaneUsage[] => {
  const panes = useApp((state) => state.panes);
  const closed = useApp((state) => state.closedPanes);
  return [...panes, ...closed].filter(({ engine }) => engine !== 'mock');
};

/** The context that maestros and all other panes carry into a request. */
export const summarizeContext = (panes: readonly PaneUsage[]) => {
  const byOrigin = { maestro: emptyContextBucket(), executor: emptyContextBucket() };
  let heaviestLive = 0;
  for (const { engine, metrics, closedAt } of panes) {
    if (metrics.requests === 0) continue;
    const bucket = byOrigin[engine === 'maestro' ? 'maestro' : 'executor'];
    bucket.requests += metrics.requests;
    bucket.ctxWeighted += carriedTokens(metrics);
    bucket.peak = Math.max(bucket.peak, metrics.contextPeak);
    if (closedAt === null) heaviestLive = Math.max(heaviestLive, metrics.contextTokens);
  }
  return { byOrigin, heaviestLive };
};

/** Of "ana@example.com · max" the plan; a label without one as it is. */
export const planLabel = (accountLabel: string | null): string | null =>
  accountLabel && (accountLabel.split('·').at(-1)!.trim() || accountLabel);

export const claudeBillingLine = (t: Lookup, billing: ClaudeBilling | null): string => {
  if (billing?.mode === 'api') return t('home.subscriptions.billingApi');
  if (billing?.mode !== 'subscription') return t('home.subscriptions.billingUnknown');
  return t('home.subscriptions.billingSubscription', { plan: billing.plan ? ` ${capitalised(billing.plan)}` : '' });
};

const UNITS = [
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
] as const;

/** "3 days ago"; from 30 days on, the date. */
export const fmtRelative = (iso: string, locale: string, justNow: string, now: number): string => {
  const seconds = Math.round((Date.parse(iso) - now) / 1000);
  if (Number.isNaN(seconds)) return iso;
  if (Math.abs(seconds) >= 30 * 86_400) return new Date(iso).toLocaleDateString(locale, { dateStyle: 'medium' });
  const [unit, length] = UNITS.find(([, one]) => Math.abs(seconds) >= one) ?? [];
  return unit
    ? new Intl.RelativeTimeFormat(locale, { numeric: 'auto' }).format(Math.round(seconds / length), unit)
    : justNow;
};

/** In a drawing of 120 by 32. One value alone makes a flat line. */
export const growthPoints = (values: readonly number[]): string[] => {
  const drawn = values.length === 1 ? [...values, ...values] : values;
  const most = Math.max(1, ...drawn);
  return drawn.map(
    (value, place) => `${(2 + (116 * place) / (drawn.length - 1)).toFixed(1)},${(30 - (value / most) * 28).toFixed(1)}`,
  );
};
