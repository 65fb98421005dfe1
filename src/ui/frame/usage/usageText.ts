/** Quotas in words. */
import type { ProviderSubscriptionUsage, SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { type Lookup, textOr } from '../../texts.ts';
import { countdown, elapsedSince, formatClockTime, formatDuration, formatWeekday, secondsSince } from './durations.ts';
import { describeExhaustionEta, type PaceResult } from './pace.ts';
import { isStale, REASON_VISIBLE_STATUSES } from './quota.ts';

export const providerName = (t: Lookup, adapter: string): string =>
  textOr(t, `subscriptions.providers.${adapter}`, adapter);

export const windowLabel = (t: Lookup, { kind, label }: SubscriptionWindow): string => {
  if (kind !== 'weekly_model') return t(`subscriptions.window.${kind}`);
  return label ? t('subscriptions.window.weekly_model', { label }) : t('subscriptions.window.weekly_model_generic');
};

export const resetLabel = ({ resetsAt }: SubscriptionWindow, now: number, t: Lookup): string => {
  const left = countdown(resetsAt, now);
  if (left.kind === 'in') return t('subscriptions.resetsIn', { time: formatDuration(left.duration) });
  return left.kind === 'now' ? t('subscriptions.resetNow') : t('subscriptions.resetUnknown');
};

/** How old the last good reading is, and why there is no newer one. */
export const staleness = ({ fetchedAt, reason }: ProviderSubscriptionUsage, now: number, t: Lookup) => ({
  time: formatDuration(elapsedSince(fetchedAt, now)),
  reason: reason || t('usage.staleReasonUnknown'),
});

export const chipTooltip = (usage: ProviderSubscriptionUsage, label: string, now: number, t: Lookup): string => {
  const parts = usage.windows.map((window) =>
    t('usage.chipTooltip.window', {
      label: windowLabel(t, window),
      percent: Math.round(window.utilization),
      reset: resetLabel(window, now, t),
    }),
  );
  if (isStale(usage)) parts.push(t('usage.chipTooltip.stale', staleness(usage, now, t)));
  else if (usage.reason && REASON_VISIBLE_STATUSES.includes(usage.status)) {
    parts.push(t('usage.chipTooltip.reason', { reason: usage.reason }));
  }
  const name = t('usage.chipLabel', { provider: label });
  return parts.length > 0 ? `${name} — ${parts.join(' · ')}` : name;
};

export const paceText = (result: PaceResult, now: number, language: string, t: Lookup): string => {
  if (result.status === 'exhausted') return t('usage.pace.limitReached');
  if (result.status === 'on-pace') return t('usage.pace.onPace');
  const at = result.projectedExhaustionAt;
  if (at === null) return t('usage.pace.abovePace');
  const eta = describeExhaustionEta(at, now);
  const time = formatClockTime(at, language);
  switch (eta.kind) {
    case 'today':
      return t('usage.pace.abovePaceProjected', { time });
    case 'tomorrow':
      return t('usage.pace.abovePaceProjectedTomorrow', { time });
    case 'weekday':
      return t('usage.pace.abovePaceProjectedWeekday', { time, weekday: formatWeekday(at, language) });
    case 'relative':
      return t('usage.pace.abovePaceProjectedRelative', { days: eta.days, hours: eta.hours });
  }
};

export const updatedAgoLabel = (latest: number, now: number, t: Lookup): string => {
  const seconds = secondsSince(latest, now);
  if (seconds < 60) return t('usage.updatedAgoSeconds', { seconds });
  return t('usage.updatedAgo', { time: formatDuration(elapsedSince(latest, now)) });
};
