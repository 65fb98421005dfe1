/** Answers for what the app knows: context engine; and for the phone link. */
import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import { BUSY_MISSION } from '@halvek/shared/domain/mission';
import type { Window } from '../../../runtime/window.ts';
import { DomainError } from '../../common/domainError.ts';
import { absentContextEngine } from './absentContextEngine.ts';
import type { IpcContext } from './registry.ts';
import { refusing, type RemotePort } from './services.ts';

type Space = 'contextEngine' | 'remote';
type Names = Extract<ChannelName, `${Space}:${string}`>;

export const knowledgeHandlers = ({ state, getWindow, options }: IpcContext) => {
  const absentEngine = absentContextEngine(() => state.getSettings().contextEngine.enabled);
  const engine = () => options.contextEngine?.() ?? absentEngine();
  const remote =
    options.remote ?? refusing<RemotePort>('REMOTE_UNAVAILABLE', 'Halvek Remote is not enabled in this build.');
  const resolveWorkspaceId = (explicit?: string) => explicit ?? state.get().activeWorkspaceId;

  return {
    'contextEngine:status': () => engine().status(),
    'contextEngine:stats': ({ workspaceId, missionId }) =>
      engine().store.stats({ workspaceId: resolveWorkspaceId(workspaceId), missionId }),
    'contextEngine:compare': ({ workspaceId, limit }) =>
      engine().store.compare({ workspaceId: resolveWorkspaceId(workspaceId), limit }),
    // An engine without this operation answers nothing, which the registry reports as a wrong result.
    'contextEngine:quality': ({ workspaceId }) =>
      engine().retrievalQuality?.({ workspaceId: resolveWorkspaceId(workspaceId) }) as never,
    'contextEngine:search': (query) => {
      const workspaceId = resolveWorkspaceId(query.workspaceId);
      return workspaceId ? engine().search({ ...query, workspaceId }) : { hits: [], partial: false, tookMs: 0 };
    },
    'contextEngine:facts': async ({ workspaceId: explicit, staleOnly, ...query }) => {
      const workspaceId = resolveWorkspaceId(explicit);
      if (!workspaceId) return { facts: [], total: 0 };
      const { facts, total } = await engine().store.listFacts({ ...query, workspaceId });
      return { facts: staleOnly ? facts.filter(({ files }) => files?.some(({ stale }) => stale)) : facts, total };
    },
    'contextEngine:factUpdate': async ({ factId, pinned, confidence, invalidate }) => {
      const fact = await engine().store.updateFact(factId, {
        ...(pinned !== undefined && { pinned }),
        ...(confidence !== undefined && { confidence }),
        ...(invalidate !== undefined && { invalidAt: invalidate ? Date.now() : null }),
      });
      if (!fact) throw new DomainError('NOT_FOUND', `context fact ${factId} not found`);
      return fact;
    },
    'contextEngine:episodes': ({ workspaceId: explicit, missionId, limit }) => {
      const workspaceId = resolveWorkspaceId(explicit);
      return workspaceId ? engine().store.listEpisodes({ workspaceId, missionId, limit }) : [];
    },
    'contextEngine:briefings': (query) => engine().store.listBriefings(query),
    'contextEngine:blocks': ({ workspaceId: explicit, missionId }) => {
      const workspaceId = resolveWorkspaceId(explicit);
      return workspaceId ? engine().store.getBlocks(workspaceId, missionId ?? null) : [];
    },
    'contextEngine:recycles': (query) => engine().store.listRecycles(query),
    'contextEngine:events': (query) => engine().store.listEvents(query),
    'contextEngine:prune': async ({ workspaceId: explicit, compact }) => {
      const workspaceId = resolveWorkspaceId(explicit);
      const { dbBytes, ...removed } = await engine().store.prune({ workspaceId, compact, now: Date.now() });
      return { removed, dbBytes };
    },
    'contextEngine:reset': async () => {
      if (state.get().missions.some(({ status }) => BUSY_MISSION.includes(status))) {
        throw new DomainError('MISSION_RUNNING', 'Cannot reset the context engine while a mission is running.');
      }
      await engine().store.reset();
      return { reset: true };
    },

    'remote:status': () => remote.status(),
    'remote:pairing:start': (_input, sender) => {
      // Without the link, that is the answer to everybody.
      if (options.remote && sender !== getWindow()) {
        throw new DomainError('PAIRING_NOT_ALLOWED', 'Only the main window can pair a phone.');
      }
      return remote.startPairing();
    },
    'remote:pairing:cancel': () => remote.cancelPairing(),
    'remote:devices:list': () => remote.listDevices(),
    'remote:devices:revoke': ({ mobileDeviceId }) => remote.revokeDevice(mobileDeviceId),
    'remote:setAllowPaneControl': ({ allow }) => remote.setAllowPaneControl(allow),
  } satisfies Handlers<Names, Window>;
};
