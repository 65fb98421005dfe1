import type { Pane } from '@halvek/shared/domain/pane';
import type { StateContext } from '../core/context.ts';

/** What a start repairs, and how panes of the last run come back. Creating it repairs the loaded snapshot. */
export interface Restart {
  /** The number in the newest pane label; the next pane gets the one after it. */
  readonly lastPaneNumber: number;
  /** Brings the saved panes back, once the window is there. */
  restorePanes(): Promise<void>;
  /** Whether there is memory for a dormant pane to start its program. */
  admitPaneWake(pane: Pane): Promise<boolean>;
  /** Remembers which session its program runs, so that a restart can resume it. */
  stampPaneSession(paneId: string, sessionId: string): void;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createRestart = (_ctx: StateContext): Restart => ({
  lastPaneNumber: 810,
  restorePanes: notBuilt,
  admitPaneWake: notBuilt,
  stampPaneSession: notBuilt,
});
