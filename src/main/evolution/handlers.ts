import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { AppState } from '../state/index.ts';
import type { EvolutionService } from './load.ts';

type Names = Extract<ChannelName, `evolution:${string}`>;

/** Whoever comes this way is the user. */
export const evolutionHandlers = (
  service: () => Promise<EvolutionService>,
  state: Pick<AppState, 'getSettings' | 'settings'>,
) =>
  ({
    'evolution:overview': async () => (await service()).overview(),
    'evolution:agent': async ({ agentId }) => (await service()).agent(agentId),
    'evolution:version': async ({ versionId }) => (await service()).version(versionId),
    'evolution:compare': async (input) => (await service()).compare(input.fromVersionId, input.toVersionId),
    'evolution:evolutionDetail': async ({ candidateId }) => (await service()).evolutionDetail(candidateId),
    'evolution:timeline': async (query) => (await service()).timeline(query),
    'evolution:executions': async (query) => (await service()).executions(query),
    'evolution:settingsGet': () => state.getSettings().evolution,
    'evolution:settingsSet': (patch) => state.settings.updateSettings({ evolution: patch }).evolution,
    'evolution:requestAnalysis': async (input) => (await service()).requestAnalysis(input),
    'evolution:approve': async (input) => (await service()).approve(input, 'user'),
    'evolution:reject': async (input) => (await service()).reject(input, 'user'),
    'evolution:promote': async (input) => (await service()).promote(input, 'user'),
    'evolution:rollback': async (input) => (await service()).rollback(input),
    'evolution:feedback': async (input) => (await service()).feedback(input),
  }) satisfies Handlers<Names>;
