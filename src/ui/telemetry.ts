import { type TelemetryConsent, telemetryConsentGranted } from '@halvek/shared/domain/telemetryConsent';
import type { CrashClient } from './crashClient.ts';

type LoadCrashClient = () => Promise<{ startCrashClient: () => CrashClient }>;

const FLUSH_MS = 2_000;
let client: CrashClient | null = null;
let queue = Promise.resolve();

/** Reports the page's errors as long as the person agrees. Changes run one after another, so that the last one holds. */
export const applyRendererTelemetry = (
  consent: TelemetryConsent,
  load: LoadCrashClient = () => import('./crashClient.ts'),
): Promise<void> => {
  const apply = async () => {
    if (telemetryConsentGranted(consent)) {
      client ??= (await load()).startCrashClient();
    } else if (client) {
      const ended = client;
      client = null;
      await ended.close(FLUSH_MS);
    }
  };
  queue = queue.then(apply).catch(() => {}); // reports are an extra: the next change tries again
  return queue;
};
