import type { Pane, PaneMetrics } from '@halvek/shared/domain/pane';
import type { StateContext } from '../core/context.ts';
import { beginSession } from '../costs/arithmetic.ts';
import { repairAfterRestart } from './repair.ts';
import { restorePanes } from './restore.ts';
import { paneUsageResumes } from '../../cli/sessionFiles.ts';
import { createWakeGate } from './wake.ts';

/** What a start repairs, and how panes of the last run come back. Creating it repairs the loaded snapshot. */
export interface Restart {
  /** The number in the newest label of the panes that were loaded. */
  readonly lastPaneNumber: number;
  /** Brings the saved panes back, once the window is there. */
  restorePanes(): Promise<void>;
  /** Whether there is memory for a dormant pane to start its program. */
  admitPaneWake(pane: Pane): Promise<boolean>;
  /** Remembers which session its program runs, so that a restart can resume it. `spent`: what it counts already. */
  stampPaneSession(paneId: string, sessionId: string, spent?: PaneMetrics): void;
}

export const createRestart = (
  ctx: StateContext<'durably' | 'getSettings' | 'memoryGovernor' | 'notify' | 'panes' | 'persist'>,
): Restart => {
  const { state, store } = ctx;
  const { lastPaneNumber, changed } = repairAfterRestart(store.snapshot, paneUsageResumes, ctx.now());
  if (changed.size) state.persist(...changed);
  const admitPaneWake = createWakeGate(ctx);
  return {
    lastPaneNumber,
    restorePanes: () => restorePanes(ctx, admitPaneWake),
    admitPaneWake,
    stampPaneSession(paneId, sessionId, spent) {
      const pane = state.panes.findPane(paneId);
      if (!pane || pane.sessionId === sessionId) return;
      // After "/clear", "/new" or "/resume", what was spent stays spent.
      if (pane.sessionId || spent) beginSession(pane, spent);
      pane.sessionId = sessionId;
      // At once: after a kill, the pane would not find its conversation.
      void state.durably(() => store.changed({ show: [], save: { panes: [paneId] } }));
    },
  };
};
