import type { EvuUsageSummary } from '@halvek/shared/domain/subscriptionUsage';
import type { Handlers } from '@halvek/shared/ipc/channels/index';
import { detectClaudeBilling } from './claudeBilling.ts';
import type { SubscriptionUsageService } from './service.ts';

export const usageHandlers = (usage: SubscriptionUsageService, evuSummary: () => Promise<EvuUsageSummary | null>) => {
  let claudeBilling: ReturnType<typeof detectClaudeBilling> | undefined;
  return {
    'app:claudeBilling': () => (claudeBilling ??= detectClaudeBilling()),
    'app:subscriptionUsage': () => usage.getSnapshot(),
    'app:subscriptionUsageRefresh': () => usage.refresh(),
    'app:evuUsageSummary': () => evuSummary().catch(() => null), // the page keeps its last
  } satisfies Partial<Handlers>;
};
