import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { MaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Mission } from '@halvek/shared/domain/mission';
import type { Squad } from '@halvek/shared/domain/squad';
import type { StateContext } from '../core/context.ts';

type Choices = Pick<Mission, 'modelPool' | 'agentModels'>;

/** Which agent program and model lead a mission. */
export interface MaestroChoice {
  /** Fails with "MAESTRO_UNAVAILABLE" when no agent CLI can lead. */
  resolveMaestro(): MaestroBackend;
  resolveMaestroInPool(
    backend: MaestroBackend,
    squad: Squad | null,
    mission: Choices,
    clis: readonly CliInfo[] | null,
  ): MaestroBackend;
  /** null: the CLI's own default. */
  resolveMaestroModel(backend: MaestroBackend, squad: Squad | null, mission?: Choices): string | null;
  /** The CLI that the user wants executors to run on; null for no wish. */
  userDefaultAdapter(): Promise<AdapterId | null>;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createMaestroChoice = (_ctx: StateContext): MaestroChoice => ({
  resolveMaestro: notBuilt,
  resolveMaestroInPool: notBuilt,
  resolveMaestroModel: notBuilt,
  userDefaultAdapter: notBuilt,
});
