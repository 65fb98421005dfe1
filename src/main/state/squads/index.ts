import { randomUUID } from 'node:crypto';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import { isCliUsable } from '@halvek/shared/domain/cliInfo';
import type { Squad } from '@halvek/shared/domain/squad';
import type { Catalog } from '@halvek/shared/ipc/snapshot';
import type { SquadCreateInput } from '@halvek/shared/ipc/records';
import { CATALOG, resolveEffectiveCatalog } from '../../catalogue/catalogue.ts';
import { shownAgent, shownSkill, shownSquad } from '../../catalogue/shown.ts';
import { squadById as templateById } from '../../catalogue/squads.ts';
import type { StateContext } from '../core/context.ts';
import { SquadError } from '../core/errors.ts';
import { say } from '../texts.ts';
import { validateSquad } from './validate.ts';

/** Teams of agents that the user made, and the catalogue. Operations fail with a `SquadError`, and change nothing then. */
export interface Squads {
  /** The user's own before the built-in ones. */
  squadById(squadId: string | null): Squad | null;
  createSquad(input: SquadCreateInput): Squad;
  /** Replaces the whole squad. */
  updateSquad(squad: Squad): Squad;
  /** False: the user has no such squad. */
  deleteSquad(squadId: string): boolean;
  /** The catalogue, with the agents as this machine can run them. */
  catalog(): Catalog;
}

export const createSquads = ({ state, store }: StateContext<'models'>): Squads => {
  const { snapshot } = store;

  const changeCustomSquads = (squads: Squad[]) => {
    snapshot.customSquads = squads;
    store.changed({ show: ['customSquads'], save: { customSquads: 'all' } });
  };

  const refuseTemplate = (squadId: string, refusal: 'templateNotEdited' | 'templateNotRemoved') => {
    if (!templateById(squadId)) return;
    throw new SquadError('SQUAD_TEMPLATE_READONLY', say(refusal));
  };

  /** Until they were looked for, every CLI counts. */
  const isAgentAdapterUsable = (adapter: AdapterId) =>
    state.models.clis?.some((cli) => cli.adapter === adapter && isCliUsable(cli)) ?? true;

  return {
    squadById(squadId) {
      if (squadId === null) return null;
      return snapshot.customSquads.find(({ id }) => id === squadId) ?? templateById(squadId) ?? null;
    },

    createSquad(input) {
      validateSquad(input);
      const squad: Squad = { ...input, id: randomUUID(), source: 'custom' };
      changeCustomSquads([...snapshot.customSquads, squad]);
      return squad;
    },

    updateSquad(input) {
      refuseTemplate(input.id, 'templateNotEdited');
      if (!snapshot.customSquads.some(({ id }) => id === input.id)) {
        throw new SquadError('SQUAD_NOT_FOUND', say('squadMissing', { id: input.id }));
      }
      validateSquad(input);
      const squad: Squad = { ...input, source: 'custom' };
      changeCustomSquads(snapshot.customSquads.map((old) => (old.id === squad.id ? squad : old)));
      return squad;
    },

    deleteSquad(squadId) {
      refuseTemplate(squadId, 'templateNotRemoved');
      const user = snapshot.missions.find((mission) => mission.squadId === squadId && mission.status !== 'done');
      if (user) {
        throw new SquadError('SQUAD_IN_USE', say('squadInUse', { name: user.name }));
      }
      const rest = snapshot.customSquads.filter(({ id }) => id !== squadId);
      if (rest.length === snapshot.customSquads.length) return false;
      changeCustomSquads(rest);
      return true;
    },

    catalog: () => ({
      agents: resolveEffectiveCatalog(CATALOG.agents, isAgentAdapterUsable).map(shownAgent),
      squads: [...CATALOG.squads.map(shownSquad), ...snapshot.customSquads],
      recipes: [...CATALOG.recipes],
      skills: CATALOG.skills.map(shownSkill),
    }),
  };
};
