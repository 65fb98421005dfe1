import type { EvuUsageSummary } from '@halvek/shared/domain/subscriptionUsage';
import type { Broadcast, Pushes } from '@halvek/shared/ipc/pushes';
import { onResume } from '../../../runtime/onResume.ts';
import { usageHandlers } from '../../cli/usage/handlers.ts';
import { createCodexUsageReader } from '../../cli/usage/codex.ts';
import { SubscriptionUsageService } from '../../cli/usage/service.ts';
import type { Listen } from '../broadcast.ts';
import type { MainWindow } from '../mainWindow.ts';

/** Readings that are older are read again when the person comes back to the window. */
const STALE_MS = 60_000;

interface UsageOptions {
  broadcast: Broadcast;
  mainWindow: MainWindow;
  evuSummary: () => Promise<EvuUsageSummary | null>;
  /** The key of the settings, with which Codex works without a login. */
  openaiApiKey: () => string;
  listen: Listen;
}

/** What the person has used of their subscriptions. */
export const wireUsage = ({ broadcast, mainWindow, evuSummary, openaiApiKey, listen }: UsageOptions) => {
  const service = new SubscriptionUsageService({
    onChanged: (usage) => broadcast('subscriptionUsage:changed', usage),
    readers: { codex: createCodexUsageReader({ serviceKey: openaiApiKey }) },
  });
  const refreshIfStale = () => service.refreshIfStale(STALE_MS);
  let hearing: (() => void)[] = [];
  return {
    readings: () => service.getSnapshot(),
    handlers: usageHandlers(service, evuSummary),
    /** A reading says in the person's language why there are no numbers. */
    languageChosen: () => void service.refreshAuto(),
    start: () => {
      service.start();
      mainWindow.on('returned', refreshIfStale);
      hearing = [
        onResume(() => void service.refreshAuto()),
        // An agent program, or the login of one, has come or gone.
        listen('subscription usage', (channel, payload) => {
          if (channel === 'state:patch' && (payload as Pushes['state:patch']).clis) void service.refreshAuto();
        }),
      ];
    },
    stop: () => {
      mainWindow.off('returned', refreshIfStale);
      for (const stop of hearing) stop();
      service.stop();
    },
  };
};
