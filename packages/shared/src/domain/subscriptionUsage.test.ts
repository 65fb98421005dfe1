import { expect, test } from 'vitest';
import { EvuUsageSummary, ProviderSubscriptionUsage } from './subscriptionUsage.ts';

test('a reading of an earlier version still loads, an impossible one does not', () => {
  const window = { kind: 'weekly', utilization: 100, resetsAt: null };
  const usage = {
    adapter: 'claude',
    account: null,
    plan: 'max',
    windows: [window],
    source: 'oauth-api',
    fetchedAt: 1,
    reason: null,
  };
  expect(ProviderSubscriptionUsage.parse(usage)).toEqual({
    ...usage,
    windows: [{ ...window, windowMinutes: null, label: null }],
    status: 'ok',
    lastAttemptAt: null,
    credits: null,
  });
  expect(ProviderSubscriptionUsage.safeParse({ ...usage, windows: [{ ...window, utilization: 100.5 }] }).success).toBe(
    false,
  );
});

test('what a newer gateway adds to its usage is kept', () => {
  const summary = { unit: 'credits', used: 1, budget: 2, remaining: 1, resetsAt: 'tomorrow', added: true };
  expect(EvuUsageSummary.parse(summary)).toEqual(summary);
});
