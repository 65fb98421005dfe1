import type { Squad } from '@halvek/shared/domain/squad';
import type { Catalog } from '@halvek/shared/ipc/snapshot';
import type { SquadCreateInput } from '@halvek/shared/ipc/records';
import type { StateContext } from '../core/context.ts';

/** Teams of agents that the person made, and the catalogue. */
export interface Squads {
  /** The person's own before the built-in ones. */
  squadById(squadId: string | null): Squad | null;
  createSquad(input: SquadCreateInput): Squad;
  updateSquad(squad: Squad): Squad;
  deleteSquad(squadId: string): boolean;
  catalog(): Catalog;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createSquads = (_ctx: StateContext): Squads => ({
  squadById: notBuilt,
  createSquad: notBuilt,
  updateSquad: notBuilt,
  deleteSquad: notBuilt,
  catalog: notBuilt,
});
