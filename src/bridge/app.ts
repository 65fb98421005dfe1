import type { Arg } from '@halvek/shared/ipc/channels/index';
import type { Listener, Wire } from './wire.ts';

export const app = ({ call, on }: Wire) => ({
  snapshot: () => call('app:snapshot'),
  catalog: () => call('app:catalog'),
  detectClis: () => call('app:detectClis'),
  cliLogin: (input: Arg<'app:cliLogin'>) => call('app:cliLogin', input),
  claudeBilling: () => call('app:claudeBilling'),
  subscriptionUsage: () => call('app:subscriptionUsage'),
  subscriptionUsageRefresh: () => call('app:subscriptionUsageRefresh'),
  evuUsageSummary: () => call('app:evuUsageSummary'),
  startProblems: () => call('app:startProblems'),
  onSubscriptionUsageChanged: (listener: Listener<'subscriptionUsage:changed'>) =>
    on('subscriptionUsage:changed', listener),
});
