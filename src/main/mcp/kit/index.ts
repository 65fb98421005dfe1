import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { DecisionSite } from '../../decisions/contract.ts';
import type { AppState } from '../../state/index.ts';
import type { ToolCallContext } from '../tool.ts';
import { callerGuards } from './callers.ts';
import { cardGuards } from './cards.ts';
import { memoryGates } from './memoryGate.ts';
import { contextGuards } from './projectContext.ts';
import type { ToolServices } from './services.ts';

/** What the tools share, made once for all of them. A guard returns what the tool needs, or ends the call. */
export type ToolKit = ReturnType<typeof createToolKit>;

export const createToolKit = (state: AppState, services: ToolServices = {}) => {
  const callers = callerGuards(state);
  const engine = services.contextEngine ?? null;
  return {
    state,
    services,
    engine,
    /** Whether the tools of the context engine exist; a later change of its setting counts from the next start. */
    contextAtStart: engine?.enabled === true,
    /** What the caller has heard of its panes. */
    news: state.maestros.news,
    ...callers,
    ...cardGuards(state, callers),
    ...contextGuards(state, engine),
    ...memoryGates(state, services),

    paneDecisionSite: (
      ctx: ToolCallContext,
      adapter: AdapterId,
      agentId: string | null,
      paneId: string | null = null,
    ): DecisionSite => {
      const { mission } = callers.missionSquadFor(ctx);
      return {
        workspaceId: mission?.workspaceId ?? state.get().activeWorkspaceId,
        missionId: mission?.id ?? null,
        squadId: mission?.squadId ?? null,
        adapter,
        agentId,
        taskType: null,
        cardId: null,
        paneId,
      };
    },
  };
};
