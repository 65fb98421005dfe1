import type { EvolutionChanged } from '@halvek/shared/domain/evolution/views';
import type { StateContext } from '../core/context.ts';

export type EvolutionChange = Pick<EvolutionChanged, 'kind' | 'agentId' | 'id'>;

/** A finished card as a task on which two versions of an agent can be compared. */
export interface BenchmarkTask {
  title: string;
  description: string;
  notes: string[];
}

/** What agent evolution learns from the state. Its observers are told through `state.evoHook`. */
export interface EvolutionFeed {
  /** A message of the maestro has reached a pane. */
  noteMaestroPaneMessage(paneId: string): void;
  /** null: no such card, or none that says what to do. */
  evolutionTaskOf(cardId: string): BenchmarkTask | null;
  /** Has the UI fetch again what it shows, once for a burst. */
  pushEvolutionChanged(change: EvolutionChange): void;
  /** Forgets what is still waiting to be pushed. */
  cancelPushes(): void;
}

const notBuilt = (): never => {
  throw new Error('not built');
};

export const createEvolutionFeed = (_ctx: StateContext): EvolutionFeed => ({
  noteMaestroPaneMessage: notBuilt,
  evolutionTaskOf: notBuilt,
  pushEvolutionChanged: notBuilt,
  cancelPushes: () => {},
});
