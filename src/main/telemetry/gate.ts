import { type TelemetryConsent, telemetryConsentGranted } from '@halvek/shared/domain/telemetryConsent';
import type { CrashClient, CrashClientOptions, CrashReport } from './client.ts';
import { PLACEHOLDER_DSN } from './dsn.ts';
import { scrubSentryEvent } from './scrub.ts';

export interface TelemetryGateOptions extends Omit<CrashClientOptions, 'scrub'> {
  /** Values that must never leave, asked for at every report. */
  secrets?: () => readonly string[];
  log?: (line: string) => void;
  env?: NodeJS.ProcessEnv;
  loadClient?: () => Promise<{ startCrashClient: (options: CrashClientOptions) => CrashClient }>;
}

const FLUSH_MS = 2000;

/** Sends crash reports exactly as long as the person agrees. */
export class TelemetryGate {
  readonly #options: Required<TelemetryGateOptions>;
  #client: CrashClient | null = null;
  #queue = Promise.resolve();
  #lastFailure: Error | null = null;

  constructor(options: TelemetryGateOptions) {
    this.#options = {
      secrets: () => [],
      log: console.log,
      env: process.env,
      loadClient: () => import('./client.ts'),
      ...options,
    };
  }

  get active(): boolean {
    return this.#client !== null;
  }

  /** Why the last change failed. */
  get lastFailure(): Error | null {
    return this.#lastFailure;
  }

  /** Changes run one after another, so that the last one holds. Never rejects. */
  apply(consent: TelemetryConsent): Promise<void> {
    const isGranted = telemetryConsentGranted(consent);
    this.#queue = this.#queue.then(async () => {
      this.#lastFailure = null;
      try {
        await (isGranted ? this.#start() : this.#stop());
      } catch (error) {
        this.#lastFailure = error as Error;
        const what = isGranted
          ? '[telemetry] ERROR REPORTING IS OFF EVEN THOUGH THE USER CONSENTED — the gate could not start Sentry'
          : `[telemetry] gate failed to turn telemetry OFF (consent=${consent})`;
        this.#options.log(`${what}: ${String(error)}`);
      }
    });
    return this.#queue;
  }

  /** Forgets the report when the person has not agreed. */
  report(report: CrashReport): void {
    this.#client?.capture(report, 'page');
  }

  async #start(): Promise<void> {
    const { dsn, release, environment, secrets, log, env, loadClient } = this.#options;
    if (this.active) return;
    if (env['EVU_TELEMETRY_DISABLED'] === '1') {
      return log('[telemetry] consent granted, but EVU_TELEMETRY_DISABLED=1 — Sentry stays off.');
    }
    if (dsn === PLACEHOLDER_DSN) {
      return log(
        '[telemetry] NO DSN BAKED INTO THIS BUILD (EVU_SENTRY_DSN_DEFAULT was not set) — error reporting is OFF even though the user consented.',
      );
    }
    const scrub = (event: object) => scrubSentryEvent(event, secrets());
    this.#client = (await loadClient()).startCrashClient({ dsn, release, environment, scrub });
    log(`[telemetry] Sentry ON (${environment}, ${release}).`);
  }

  async #stop(): Promise<void> {
    const client = this.#client;
    if (!client) return;
    this.#client = null; // off, even when closing fails
    await client.close(FLUSH_MS);
    this.#options.log('[telemetry] Sentry OFF (consent withdrawn) — client closed.');
  }
}
