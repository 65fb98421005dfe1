import type { WholeContext } from '../core/context.ts';
import { type ContextLiveContext, createLiveView } from './live.ts';
import { createRecycler } from './recycle.ts';

export type RecycleResult = { ok: true; briefTokens: number } | { ok: false; code: string; message: string };

/** What the context engine asks of the state, and a maestro's fresh start. `observers.ts` lists what it is told. */
export interface ContextFeed {
  missionWorkspaceId(missionId: string): string | null;
  /** The one view of a mission that the context engine is given. Fails with "NO_MISSION". */
  contextLive(missionId: string): Promise<ContextLiveContext>;
  /**
   * Replaces a maestro whose context is full by a new one that reads where the work stands. Its executors go on. Call it
   * only with a context engine.
   */
  recycleMaestro(missionId: string, reason?: string | null): Promise<RecycleResult>;
}

export const createContextFeed = (ctx: WholeContext): ContextFeed => ({
  missionWorkspaceId: (missionId) => ctx.state.missions.findMission(missionId)?.workspaceId ?? null,
  contextLive: createLiveView(ctx),
  recycleMaestro: createRecycler(ctx),
});
