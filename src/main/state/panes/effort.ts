import { effortSupportFor } from '@halvek/adapters/specs';
import type { Effort } from '@halvek/shared/domain/adapter';
import type { StateContext } from '../core/context.ts';
import type { Panes } from './index.ts';
import type { PaneFacts } from './facts.ts';

export const paneEffort = ({ state, store, panes }: StateContext<'panes'>, { pendingEffortApply }: PaneFacts) => {
  /** Typed into the running program. While a question is open there it takes none: the effort then waits on. */
  const typeEffort = async (paneId: string, effort: Effort): Promise<boolean> => {
    const delivery = await panes.send(paneId, `/effort ${effort}`, { mayInterrupt: false }).catch((error) => {
      console.error(`[panes] effort of pane ${paneId}:`, error);
    });
    const taken = delivery === 'taken';
    const pane = state.panes.findPane(paneId);
    if (!taken && pane?.effort === effort) pendingEffortApply.set(paneId, effort);
    return taken;
  };

  const setPaneEffort = async (paneId: string, effort: Effort): ReturnType<Panes['setPaneEffort']> => {
    const pane = state.panes.findPane(paneId);
    if (!pane) return { ok: false, case: 'unsupported' };
    pane.effort = effort; // what its program gets the next time it starts
    store.changed({ show: ['panes'], save: { panes: [paneId] } });
    const support = effortSupportFor(pane.adapter);
    if (support === 'none') return { ok: true, case: 'unsupported' };
    if (support === 'onRestart') return { ok: true, case: 'nextPane' };
    if (pane.status === 'thinking' || pane.status === 'tool_use') {
      pendingEffortApply.set(paneId, effort); // typing now would cancel the turn
      return { ok: true, case: 'deferred' };
    }
    pendingEffortApply.delete(paneId);
    return { ok: true, case: (await typeEffort(paneId, effort)) ? 'live' : 'deferred' };
  };

  /** The pane is free: an effort that waited for it is typed now. */
  const applyPendingEffort = (paneId: string): void => {
    const effort = pendingEffortApply.get(paneId);
    if (!effort) return;
    pendingEffortApply.delete(paneId);
    void typeEffort(paneId, effort);
  };

  return { setPaneEffort, applyPendingEffort };
};
