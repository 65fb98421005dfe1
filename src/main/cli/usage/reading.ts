/** What the readers of all vendors share. */
import type {
  ProviderSubscriptionUsage,
  SubscriptionUsageSource,
  SubscriptionUsageStatus,
  SubscriptionWindow,
} from '@halvek/shared/domain/subscriptionUsage';
import { filledText } from '../logins.ts';

/** Reads the quotas of one CLI's account at `now`. What can be expected to fail becomes a record with a reason. */
export type UsageReader = (now: number) => Promise<ProviderSubscriptionUsage>;

export const SESSION_MINUTES = 300;
export const WEEK_MINUTES = 10_080;
export const MONTH_MINUTES = 43_200;

/** The person's account, as far as a login tells of it. */
export type AccountIdentity = Pick<ProviderSubscriptionUsage, 'account' | 'plan'>;
export const NOBODY: AccountIdentity = { account: null, plan: null };

export const unavailable = (
  adapter: ProviderSubscriptionUsage['adapter'],
  now: number,
  status: SubscriptionUsageStatus,
  reason: string,
  identity: AccountIdentity = NOBODY,
): ProviderSubscriptionUsage => ({
  adapter,
  ...identity,
  windows: [],
  source: 'unavailable',
  fetchedAt: now,
  reason,
  status,
  lastAttemptAt: now,
  credits: null,
});

export const available = (
  adapter: ProviderSubscriptionUsage['adapter'],
  now: number,
  source: SubscriptionUsageSource,
  identity: AccountIdentity,
  windows: SubscriptionWindow[],
): ProviderSubscriptionUsage => ({
  adapter,
  ...identity,
  windows,
  source,
  fetchedAt: now,
  reason: null,
  status: 'ok',
  lastAttemptAt: now,
  credits: null,
});

export const clampPercent = (percent: number): number => Math.min(100, Math.max(0, percent));

/** A time in seconds, milliseconds or words, as epoch milliseconds. */
export const toEpochMs = (value: unknown): number | null => {
  if (typeof value === 'string' && /^\d+(?:\.\d+)?$/.test(value.trim())) return toEpochMs(Number(value));
  if (Number.isFinite(value))
    return Math.round((value as number) < 1e11 ? (value as number) * 1000 : (value as number));
  return parseDate(value);
};

export const parseDate = (value: unknown): number | null => {
  const time = Date.parse(filledText(value) ?? '');
  return Number.isNaN(time) ? null : time;
};
