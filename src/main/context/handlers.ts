/** What the context screen asks. */
import { BUSY_MISSION } from '@halvek/shared/domain/mission';
import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import { definedOnly } from '@halvek/shared/values';
import { DomainError } from '../common/domainError.ts';
import type { AppState } from '../state/index.ts';
import type { ContextEngine } from './contract.ts';
import { say } from './texts.ts';

class ContextEngineError extends DomainError {}

/** As many as a search gives. */
const FACT_SEARCH = { kinds: ['fact' as const], includeStale: true, limit: 50, maxCharsPerHit: 80 };

export const contextHandlers = (engine: () => ContextEngine, state: Pick<AppState, 'get'>) => {
  const store = () => engine().store;
  /** With the workspace that it names, else the active one, else none. */
  const scoped = <T extends { workspaceId?: string | undefined }>(input: T) => ({
    ...input,
    workspaceId: input.workspaceId ?? state.get().activeWorkspaceId,
  });

  return {
    'contextEngine:status': () => engine().status(),
    'contextEngine:stats': (input) => store().stats(scoped(input)),
    'contextEngine:compare': (input) => store().compare(scoped(input)),
    // The stand-by has no such report, and the registry calls that a wrong result.
    'contextEngine:quality': (input) => engine().retrievalQuality?.(scoped(input)) as never,
    'contextEngine:search': (input) => {
      const { workspaceId, ...query } = scoped(input);
      return workspaceId ? engine().search({ ...query, workspaceId }) : { hits: [], partial: false, tookMs: 0 };
    },
    'contextEngine:facts': async (input) => {
      const { workspaceId, text, ...filter } = scoped(input);
      if (!workspaceId) return { facts: [], total: 0 };
      if (text) {
        const { missionId } = filter;
        const { hits } = await engine().search({ ...FACT_SEARCH, workspaceId, missionId, text }, { isByPerson: true });
        const facts = hits.flatMap(({ id }) => store().getFact(id) ?? []);
        return { facts, total: facts.length };
      }
      return store().listFacts({ ...filter, workspaceId });
    },
    'contextEngine:factUpdate': ({ factId, invalidate, ...patch }) => {
      const validity = invalidate !== undefined && { invalidAt: invalidate ? Date.now() : null };
      const fact = store().updateFact(factId, { ...definedOnly(patch), ...validity });
      if (!fact) throw new ContextEngineError('NOT_FOUND', `context fact ${factId} not found`);
      return fact;
    },
    'contextEngine:episodes': (input) => {
      const { workspaceId, ...filter } = scoped(input);
      return workspaceId ? store().listEpisodes({ ...filter, workspaceId }) : [];
    },
    'contextEngine:briefings': (input) => {
      const { workspaceId, ...filter } = scoped(input);
      return workspaceId ? store().listBriefings({ ...filter, workspaceId }) : [];
    },
    'contextEngine:blocks': (input) => {
      const { workspaceId, missionId = null } = scoped(input);
      return workspaceId ? store().getBlocks(workspaceId, missionId) : [];
    },
    'contextEngine:recycles': (input) => {
      const { workspaceId, missionId, limit } = scoped(input);
      const ofWorkspace = state.get().missions.filter((mission) => mission.workspaceId === workspaceId);
      const missionIds = ofWorkspace.map(({ id }) => id).filter((id) => missionId === undefined || id === missionId);
      return store().listRecycles({ missionIds, limit });
    },
    'contextEngine:events': (filter) => store().listEvents(filter),
    'contextEngine:prune': (input) => {
      const { dbBytes, ...removed } = store().prune({ ...scoped(input), now: Date.now() });
      return { removed, dbBytes };
    },
    'contextEngine:reset': () => {
      if (state.get().missions.some(({ status }) => BUSY_MISSION.includes(status))) {
        throw new ContextEngineError('MISSION_RUNNING', say('resetRefused'));
      }
      engine().reset();
      return { reset: true };
    },
  } satisfies Handlers<Extract<ChannelName, `contextEngine:${string}`>, unknown>;
};
