import type { AdapterId } from '@halvek/shared/domain/adapter';
import { type CliInfo, isCliUsable } from '@halvek/shared/domain/cliInfo';
import { backendAdapter, type MaestroBackend, resolveMaestroBackend } from '@halvek/shared/domain/maestroBackend';
import type { Mission } from '@halvek/shared/domain/mission';
import { EVU_MAESTRO_MODEL, findModelOption } from '@halvek/shared/domain/modelCatalog';
import { resolveModelPool, type Squad } from '@halvek/shared/domain/squad';
import type { MissionLeader, MissionLeaderInput } from '@halvek/shared/ipc/records';
import { own } from '@halvek/shared/values';
import { pickMaestroInPool } from '../../maestro/modelPool.ts';
import type { StateContext } from '../core/context.ts';
import { MaestroError } from '../core/errors.ts';
import { say } from '../texts.ts';

type Choices = Pick<Mission, 'modelPool' | 'agentModels'>;

/** Which agent program and model lead a mission. */
export interface MaestroChoice {
  /** Fails with "MAESTRO_UNAVAILABLE" when no agent CLI can lead, also not one that is ready since a moment ago. */
  resolveMaestro(): Promise<MaestroBackend>;
  /** Another backend than the given one when its CLI has none of the models that the mission may use. */
  resolveMaestroInPool(
    backend: MaestroBackend,
    squad: Squad | null,
    mission: Choices,
    clis: readonly CliInfo[] | null,
  ): MaestroBackend;
  /** null: the CLI's own default. */
  resolveMaestroModel(backend: MaestroBackend, squad: Squad | null, mission?: Choices): string | null;
  /** Who would lead a mission with these choices, before there is one. It starts no program: it is asked at each choice. */
  leaderOf(choices: MissionLeaderInput): Promise<MissionLeader>;
  /** The CLI that the user wants executors to run on; null for no wish. */
  userDefaultAdapter(): Promise<AdapterId | null>;
}

/** The adapters that, as default of executors, tell of a wish. "claude" is the factory value, and so tells of none. */
const VENDOR_ADAPTERS: readonly AdapterId[] = ['codex', 'gemini', 'grok', 'cursor'];

/** The wanted models, the most wanted first, with gaps. `setting` is the model that the settings name. */
const maestroModelPreferences = (squad: Squad | null, mission: Choices, setting: string | null) => {
  const agentId = squad?.maestroAgentId ?? 'maestro';
  return [own(mission.agentModels, agentId), own(squad?.agentModels ?? {}, agentId), squad?.maestroModel, setting];
};

const resolveMaestroModelIgnoringPool = (backend: MaestroBackend, squad: Squad | null, setting: string | null) => {
  const adapter = backendAdapter(backend);
  const wanted = [squad?.maestroModel, setting].find((model) => findModelOption(model)?.adapter === adapter);
  return wanted ?? (backend === 'evu-agent' ? EVU_MAESTRO_MODEL : null);
};

const unavailableMessage = (clis: readonly CliInfo[]): string => {
  const agents = clis.filter(({ adapter, installed }) => installed && adapter !== 'shell');
  const usable = agents.filter(isCliUsable).map(({ adapter }) => adapter);
  const hints = agents
    .filter(({ needsSetup }) => needsSetup)
    .map(({ adapter, setupHint }) => `${adapter}: ${(setupHint || say('needsSetup')).replace(/\.$/, '')}`);
  const advice = agents.length === 0 ? ` ${say('installCli')}` : hints.length > 0 ? ` ${hints.join('; ')}.` : '';
  return say('noUsableCli', { clis: usable.join(', ') || say('none') }) + advice;
};

export const createMaestroChoice = ({
  state,
  store,
}: StateContext<'maestros' | 'models' | 'squads'>): MaestroChoice => {
  const choose = () => {
    const { maestro, maestroModel } = store.snapshot.settings;
    return resolveMaestroBackend(maestro, state.models.clis ?? [], maestroModel);
  };
  /** By what the last detection has found. */
  const knownMaestro = (): MaestroBackend => {
    const { backend } = choose();
    if (backend) return backend;
    const { clis } = state.models;
    if (!clis) return 'claude-code'; // nobody has looked yet; the start will
    throw new MaestroError('MAESTRO_UNAVAILABLE', unavailableMessage(clis));
  };

  return {
    async resolveMaestro() {
      await state.models.clisFresh(false, Infinity);
      const { backend, requested } = choose();
      // Nothing traces whether our own agent has become ready, and the user pays extra for another one.
      const mayBeReady = !backend || requested === 'evu-agent';
      if (mayBeReady && state.models.clis) await state.models.refreshClis(true).catch(() => {});
      return knownMaestro();
    },

    resolveMaestroInPool(backend, squad, mission, clis) {
      const { maestroModel: setting } = store.snapshot.settings;
      return pickMaestroInPool({
        pool: resolveModelPool(mission.modelPool, squad?.modelPool),
        backend,
        model: resolveMaestroModelIgnoringPool(backend, squad, setting),
        preferred: maestroModelPreferences(squad, mission, setting),
        usable: (candidate) =>
          !clis?.length || clis.some((cli) => cli.adapter === backendAdapter(candidate) && isCliUsable(cli)),
        locked: false,
      }).backend;
    },

    resolveMaestroModel(backend, squad, mission) {
      const { maestroModel: setting } = store.snapshot.settings;
      const model = resolveMaestroModelIgnoringPool(backend, squad, setting);
      if (!mission) return model;
      return pickMaestroInPool({
        pool: resolveModelPool(mission.modelPool, squad?.modelPool),
        backend,
        model,
        preferred: maestroModelPreferences(squad, mission, setting),
        usable: () => true,
        locked: true,
      }).model;
    },

    async leaderOf({ squadId, modelPool = [], agentModels = {} }) {
      const { maestros, models } = state;
      const squad = state.squads.squadById(squadId);
      const choices = { modelPool, agentModels };
      const backend = maestros.resolveMaestroInPool(knownMaestro(), squad, choices, models.clis);
      const model = backend === 'mock' ? null : maestros.resolveMaestroModel(backend, squad, choices);
      const wanted = squad?.maestroModel ?? model;
      const pool = resolveModelPool(modelPool, squad?.modelPool);
      const why = pool.length > 0 && !pool.includes(wanted ?? '') ? 'pool' : 'program';
      return { backend, model, leftOut: wanted === null || wanted === model ? null : { model: wanted, why } };
    },

    async userDefaultAdapter() {
      const { defaultAdapter, defaultEngine } = store.snapshot.settings;
      if (!VENDOR_ADAPTERS.includes(defaultAdapter)) return null;
      if (defaultEngine === 'mock') return defaultAdapter;
      const clis = await state.models.clisFresh(false);
      const cli = clis?.find(({ adapter }) => adapter === defaultAdapter);
      return cli && !isCliUsable(cli) ? null : defaultAdapter;
    },
  };
};
