/** How tight a quota is, and which quotas stand for a provider. */
import { type AdapterId, VendorAdapterId } from '@halvek/shared/domain/adapter';
import type {
  ProviderSubscriptionUsage,
  SubscriptionUsageStatus,
  SubscriptionWindow,
} from '@halvek/shared/domain/subscriptionUsage';

export type UsageTone = 'normal' | 'warning' | 'critical';

export const TONE_COLOR: Readonly<Record<UsageTone, string>> = {
  normal: 'var(--accent)',
  warning: 'var(--color-warn)',
  critical: 'var(--color-error)',
};

export const toneForUtilization = (pct: number): UsageTone =>
  pct >= 90 ? 'critical' : pct >= 70 ? 'warning' : 'normal';

export const worstTone = (tones: readonly UsageTone[]): UsageTone =>
  (['critical', 'warning'] as const).find((tone) => tones.includes(tone)) ?? 'normal';

export const clampPct = (pct: number): number => Math.min(100, Math.max(0, pct));

export const sessionWindow = (windows: readonly SubscriptionWindow[]): SubscriptionWindow | null =>
  windows.find(({ kind }) => kind === 'session') ?? null;

/** The fullest of the quotas that last for days. */
export const tightestWeeklyWindow = (windows: readonly SubscriptionWindow[]): SubscriptionWindow | null =>
  windows
    .filter(({ kind }) => kind !== 'session')
    .reduce<SubscriptionWindow | null>(
      (tightest, window) => (tightest && tightest.utilization >= window.utilization ? tightest : window),
      null,
    );

/** The providers that have subscriptions. */
export const PROVIDER_ORDER: readonly AdapterId[] = VendorAdapterId.options;

export const inProviderOrder = (providers: readonly ProviderSubscriptionUsage[]): ProviderSubscriptionUsage[] =>
  PROVIDER_ORDER.flatMap((adapter) => providers.find((usage) => usage.adapter === adapter) ?? []);

export const isVisibleInBar = (usage: ProviderSubscriptionUsage): boolean => usage.status !== 'not_installed';
export const isStale = (usage: ProviderSubscriptionUsage): boolean => usage.status === 'stale';

/** The statuses in which an explanation stands in place of quotas. */
export const EXPLAINED_STATUSES = ['not_installed', 'not_logged_in', 'unsupported', 'error'] as const;
type ExplainedStatus = (typeof EXPLAINED_STATUSES)[number];
export const isExplained = (status: SubscriptionUsageStatus): status is ExplainedStatus =>
  (EXPLAINED_STATUSES as readonly string[]).includes(status);
/** The statuses in which the reading's own reason says more than that explanation. */
export const REASON_VISIBLE_STATUSES: readonly SubscriptionUsageStatus[] = ['not_logged_in', 'unsupported', 'error'];
