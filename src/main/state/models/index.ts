import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { PublishedWindows } from '@halvek/shared/domain/modelCatalog';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { StateContext } from '../core/context.ts';
import { createCliCache, type EvuProbe } from './clis.ts';
import { createDiscovery, type ModelDiscoverer } from './discovery.ts';

/** The agent programs of this machine and the models that they offer. */
export interface Models extends CliCache, Discovery {}

export interface CliCache {
  /** What the last detection has found; null before the first. */
  readonly clis: CliInfo[] | null;
  /** Looks for them now; `everywhere`: also where only the person's shell knows of them. A failure leaves the last list. */
  refreshClis(everywhere?: boolean): Promise<CliInfo[]>;
  /**
   * The last list, detected anew when it is too old, or when a program or a login has come or gone. Before the first
   * detection null, unless `detectIfNever`.
   */
  clisFresh(detectIfNever: boolean, maxAgeMs?: number): Promise<CliInfo[] | null>;
  /** A key can make an agent program ready: looks anew, unless they were never looked for. */
  keysChanged(): void;
  attachEvuProbe(probe: EvuProbe): void;
  /** The keys of the settings, for a maestro's program. */
  maestroEnv(): Record<string, string>;
}

export interface Discovery {
  attachModelDiscovery(discover: ModelDiscoverer): void;
  /** Asks the agent programs for the account's models: when other programs are ready than last time, or it is long ago. */
  refreshDiscoveredModels(clis: readonly CliInfo[], force?: boolean): Promise<void>;
  setDiscoveredModels(next: AppSnapshot['discoveredModels']): void;
  /** The context windows that our own agent's gateway publishes. */
  setModelWindows(windows: PublishedWindows): void;
}

/** Assigned, not spread: `clis` is read anew each time. */
export const createModels = (ctx: StateContext<'cliDetector' | 'cliTracer' | 'models'>): Models =>
  Object.assign(createCliCache(ctx), createDiscovery(ctx));
