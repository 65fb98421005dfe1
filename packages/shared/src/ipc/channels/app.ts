import { z } from 'zod';
import { VendorAdapterId } from '../../domain/adapter.ts';
import { CliInfo } from '../../domain/cliInfo.ts';
import { ClaudeBilling, EvuUsageSummary, ProviderSubscriptionUsage } from '../../domain/subscriptionUsage.ts';
import { channel } from '../channel.ts';
import { Catalog, SnapshotReply } from '../snapshot.ts';

export const appChannels = {
  'app:snapshot': channel(z.void(), SnapshotReply),
  'app:catalog': channel(z.void(), Catalog),
  'app:detectClis': channel(z.void(), z.array(CliInfo)),
  'app:cliLogin': channel(
    z.object({ adapter: VendorAdapterId, workspaceId: z.string() }),
    z.object({ paneId: z.string() }), // the shell pane in which the person signs in
  ),
  'app:claudeBilling': channel(z.void(), ClaudeBilling),
  'app:subscriptionUsage': channel(z.void(), z.array(ProviderSubscriptionUsage)),
  'app:subscriptionUsageRefresh': channel(z.void(), z.array(ProviderSubscriptionUsage)),
  'app:evuUsageSummary': channel(z.void(), EvuUsageSummary.nullable()),
  'app:startProblems': channel(z.void(), z.array(z.string())), // what went wrong at the start, for the person
};
