/** What agents' subscriptions allow, and what their work costs. */
export { subscribeCliUsage, useCliUsage } from './cliUsage.ts';
export { useCliUsageLoaded, useCliUsageProviders, useCliUsageRefreshing } from './cliUsage.ts';
export * from './economy.ts';
export { inProviderOrder, isStale, PROVIDER_ORDER, REASON_VISIBLE_STATUSES } from './quota.ts';
export { UsageChipCluster } from './UsageChipCluster.tsx';
export { UsageProviderRow } from './UsageProviderRow.tsx';
export { providerName } from './usageText.ts';
