import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { StateContext } from '../core/context.ts';

/** The agent programs of this machine and the models that they offer. */
export interface Models {
  /** What the last detection has found; null before the first. */
  readonly clis: readonly CliInfo[] | null;
  refreshClis(): Promise<readonly CliInfo[]>;
  /** The last list, detected anew when it is too old. Before the first detection null, unless `detectIfNever`. */
  clisFresh(detectIfNever: boolean, maxAgeMs?: number): Promise<readonly CliInfo[] | null>;
  refreshDiscoveredModels(clis: readonly CliInfo[], force?: boolean): Promise<void>;
  /** The keys of the settings, for a maestro's program. */
  maestroEnv(): Record<string, string>;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createModels = (_ctx: StateContext): Models => ({
  clis: null,
  refreshClis: notBuilt,
  clisFresh: notBuilt,
  refreshDiscoveredModels: notBuilt,
  maestroEnv: notBuilt,
});
