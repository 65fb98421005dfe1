import type { Pane } from '@halvek/shared/domain/pane';
import type { PaneService } from '../../panes/contract.ts';
import type { StateContext } from '../core/context.ts';

/** What the router offers beyond a single engine. */
interface RestoringPanes {
  /** Registers a terminal pane without starting its program; starts any other. */
  restore(input: unknown, pane: Pane): Promise<void>;
  /** Asked before a dormant pane starts its program. */
  setWakeGate(gate: (pane: Pane) => Promise<boolean>): void;
}

export const restorePanes = async (ctx: StateContext, admit: (pane: Pane) => Promise<boolean>): Promise<void> => {
  const { store } = ctx;
  const router: PaneService & Partial<RestoringPanes> = ctx.panes;
  router.setWakeGate?.(admit);
  for (const pane of store.snapshot.panes.slice()) {
    if (!store.snapshot.panes.includes(pane)) continue; // closed while the ones before it came back
    const { workspaceId, adapter, agentId, model, effort, cwd, engine, missionId } = pane;
    const input = { workspaceId, adapter, agentId, model, effort, cwd, engine, missionId };
    try {
      await (router.restore ? router.restore(input, pane) : router.create(input, pane));
    } catch (error) {
      console.error(`[panes] ${pane.label} did not come back:`, error);
      pane.status = 'error';
    }
  }
  if (store.snapshot.panes.length) store.patch('panes');
};
