import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { StateContext } from '../core/context.ts';

/** The agent programs of this machine and the models that they offer. */
export interface Models {
  /** The programs found last, looked for anew when that is longer ago than `maxAgeMs`. null: never looked for. */
  clisFresh(detectIfNever: boolean, maxAgeMs?: number): Promise<CliInfo[] | null>;
}

export const createModels = (_ctx: StateContext): Models => ({ clisFresh: async () => null });
