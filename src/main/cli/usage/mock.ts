/** Readings for trying the screens without any account: `EVU_USAGE_MOCK=1`. */
import type { ProviderSubscriptionUsage, SubscriptionWindow } from '@halvek/shared/domain/subscriptionUsage';
import { MONTH_MINUTES, SESSION_MINUTES, WEEK_MINUTES } from './reading.ts';

const MINUTE = 60_000;
const DAY = 1440 * MINUTE;
const ACCOUNT = 'you@example.com';

export const buildMockUsage = (now: number): ProviderSubscriptionUsage[] => {
  const window = (
    kind: SubscriptionWindow['kind'],
    utilization: number,
    resetsIn: number,
    windowMinutes: number,
    label: string | null = null,
  ) => ({ kind, utilization, resetsAt: now + resetsIn, windowMinutes, label });
  const base: Omit<ProviderSubscriptionUsage, 'adapter' | 'status'> = {
    account: null,
    plan: null,
    windows: [],
    source: 'mock',
    fetchedAt: now,
    reason: null,
    lastAttemptAt: now,
    credits: null,
  };
  return [
    {
      ...base,
      adapter: 'claude',
      account: ACCOUNT,
      plan: 'claude_max',
      status: 'ok',
      windows: [
        window('session', 42, 134 * MINUTE, SESSION_MINUTES),
        window('weekly', 71, 3 * DAY, WEEK_MINUTES),
        window('weekly_model', 93, 3 * DAY, WEEK_MINUTES, 'Opus'),
      ],
    },
    {
      ...base,
      adapter: 'codex',
      plan: 'plus',
      status: 'stale',
      fetchedAt: now - 20 * MINUTE,
      reason: 'timeout',
      windows: [window('session', 18, 90 * MINUTE, SESSION_MINUTES), window('weekly', 55, 4 * DAY, WEEK_MINUTES)],
    },
    {
      ...base,
      adapter: 'gemini',
      status: 'not_installed',
      reason: 'The Gemini CLI (`gemini`) was not found on PATH.',
    },
    { ...base, adapter: 'grok', status: 'not_logged_in', reason: 'No Grok login found. Run `grok login`.' },
    {
      ...base,
      adapter: 'cursor',
      account: ACCOUNT,
      status: 'ok',
      windows: [window('monthly', 64, 12 * DAY, MONTH_MINUTES)],
    },
  ];
};

/** The given readings, as if taken anew. */
export const bumpMockUsage = (usage: readonly ProviderSubscriptionUsage[], now: number): ProviderSubscriptionUsage[] =>
  usage.map((record) => ({ ...record, lastAttemptAt: now, ...(record.status === 'ok' && { fetchedAt: now }) }));
