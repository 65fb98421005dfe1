import type { Pane } from '@halvek/shared/domain/pane';
import type { StateContext } from '../core/context.ts';

/** The tokens of one request to a model. */
export interface RequestUsage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

/** What panes and missions have cost, and the ceiling of a mission. */
export interface Costs {
  /** Adds up the mission of the pane anew and stops it at its ceiling. The caller marks what has to be saved. */
  rollUpMissionCost(pane: Pane): void;
  /**
   * Moves the pane's spend into its mission, in the same step in which the pane leaves the list. True: the mission has
   * changed and has to be saved with the panes.
   */
  retirePaneSpend(pane: Pane): boolean;
  /** Interrupts the busy executors of a mission; nothing is closed. */
  haltExecutorSpend(missionId: string): Promise<void>;
  applyMaestroUsage(paneId: string, usage: RequestUsage): void;
  /** The same, for the assistant's pane. */
  applyPaneUsage(paneId: string, usage: RequestUsage): void;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createCosts = (_ctx: StateContext): Costs => ({
  rollUpMissionCost: notBuilt,
  retirePaneSpend: notBuilt,
  haltExecutorSpend: notBuilt,
  applyMaestroUsage: notBuilt,
  applyPaneUsage: notBuilt,
});
