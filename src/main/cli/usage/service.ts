import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import { readClaudeSubscriptionUsage } from './claude.ts';
import { readCodexSubscriptionUsage } from './codex.ts';
import { readCursorSubscriptionUsage } from './cursor.ts';
import { readGeminiSubscriptionUsage } from './gemini.ts';
import { readGrokSubscriptionUsage } from './grok.ts';
import { buildMockUsage, bumpMockUsage } from './mock.ts';
import { unavailable, type UsageReader } from './reading.ts';
import { say } from './texts.ts';

const REFRESH_INTERVAL_MS = 300_000;
/** Repeated clicks on the refresh button read only once in this time. */
const MIN_REFRESH_GAP_MS = 10_000;

/** In the order of the list. */
const READERS = {
  claude: readClaudeSubscriptionUsage,
  codex: readCodexSubscriptionUsage,
  gemini: readGeminiSubscriptionUsage,
  grok: readGrokSubscriptionUsage,
  cursor: readCursorSubscriptionUsage,
} satisfies { [Id in AdapterId]?: UsageReader };
type Measured = keyof typeof READERS;
const ADAPTERS = Object.keys(READERS) as Measured[];

interface SubscriptionUsageOptions {
  onChanged?: (usage: ProviderSubscriptionUsage[]) => void;
  readers?: Partial<Record<Measured, UsageReader>>;
  mock?: boolean;
  refreshIntervalMs?: number;
  minRefreshGapMs?: number;
  now?: () => number;
}

/** Keeps the latest known quotas of the accounts behind the agent CLIs. It never fails: a failure is part of a record. */
export class SubscriptionUsageService {
  readonly #options: Required<SubscriptionUsageOptions>;
  readonly #lastGood = new Map<Measured, ProviderSubscriptionUsage>();
  #usage: ProviderSubscriptionUsage[];
  #reading: Promise<ProviderSubscriptionUsage[]> | undefined;
  #lastRefreshAt = -Infinity;
  #lastForcedRefreshAt = -Infinity;
  #timer: NodeJS.Timeout | undefined;

  constructor(options: SubscriptionUsageOptions = {}) {
    this.#options = {
      onChanged: () => {},
      readers: {},
      mock: process.env.EVU_USAGE_MOCK === '1',
      refreshIntervalMs: REFRESH_INTERVAL_MS,
      minRefreshGapMs: MIN_REFRESH_GAP_MS,
      now: Date.now,
      ...options,
    };
    const { mock, now } = this.#options;
    this.#usage = mock ? buildMockUsage(now()) : ADAPTERS.map(placeholder);
  }

  start(): void {
    if (this.#timer) return;
    this.#timer = setInterval(() => void this.refreshAuto(), this.#options.refreshIntervalMs).unref();
    if (!this.#options.mock) void this.refreshAuto();
  }

  stop(): void {
    clearInterval(this.#timer);
    this.#timer = undefined;
  }

  getSnapshot(): ProviderSubscriptionUsage[] {
    return this.#usage;
  }

  /** For the person's click. */
  async refresh(): Promise<ProviderSubscriptionUsage[]> {
    if (this.#reading) return this.#reading;
    const now = this.#options.now();
    if (now - this.#lastForcedRefreshAt < this.#options.minRefreshGapMs) return this.#usage;
    this.#lastForcedRefreshAt = now;
    return this.refreshAuto();
  }

  /** For clocks and other causes that the person does not see. */
  refreshAuto(): Promise<ProviderSubscriptionUsage[]> {
    this.#reading ??= this.#read(this.#options.now()).finally(() => (this.#reading = undefined));
    return this.#reading;
  }

  refreshIfStale(maxAgeMs: number): void {
    if (this.#options.now() - this.#lastRefreshAt >= maxAgeMs) void this.refreshAuto();
  }

  async #read(now: number): Promise<ProviderSubscriptionUsage[]> {
    this.#lastRefreshAt = now;
    const { mock, onChanged } = this.#options;
    this.#usage = mock
      ? bumpMockUsage(this.#usage, now)
      : await Promise.all(ADAPTERS.map((adapter) => this.#readOne(adapter, now)));
    onChanged(this.#usage);
    return this.#usage;
  }

  async #readOne(adapter: Measured, now: number): Promise<ProviderSubscriptionUsage> {
    const read = this.#options.readers[adapter] ?? READERS[adapter];
    const reading = await read(now).catch((error: Error) => unavailable(adapter, now, 'error', error.message));
    return this.#applyStalePolicy(adapter, reading);
  }

  /** The last good numbers stay on the screen, with the reason why there are no newer ones. */
  #applyStalePolicy(adapter: Measured, reading: ProviderSubscriptionUsage): ProviderSubscriptionUsage {
    const good = this.#lastGood.get(adapter);
    const isOld = good && good.fetchedAt > reading.fetchedAt; // from a file that was written earlier
    if (reading.status === 'ok' && !isOld) {
      if (reading.windows.length) this.#lastGood.set(adapter, reading);
      return reading;
    }
    if (!good) return reading;
    const reason =
      reading.status === 'ok' ? say('newerOnFile', { time: new Date(good.fetchedAt).toISOString() }) : reading.reason;
    return { ...good, status: 'stale', reason, lastAttemptAt: reading.lastAttemptAt };
  }
}

const placeholder = (adapter: Measured): ProviderSubscriptionUsage => ({
  ...unavailable(adapter, 0, 'error', say('notYet')),
  lastAttemptAt: null,
});
