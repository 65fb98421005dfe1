import type { WholeContext } from '../core/context.ts';
import { createEvolutionAttachment } from './attach.ts';
import { type EvolutionChange, mergeEvolutionChanges } from './changes.ts';
import { type BenchmarkTask, benchmarkTask } from './taskOf.ts';

/** One push for all changes of this time. */
const PUSH_WINDOW_MS = 250;

/** What agent evolution asks of the state. `observers.ts` lists what it is told. */
export interface EvolutionFeed {
  /** Has the observers made, and keeps them. Once, at start. */
  attachEvolution: ReturnType<typeof createEvolutionAttachment>;
  /** A message of the maestro has reached a pane. */
  noteMaestroPaneMessage(paneId: string): void;
  /** null: no such card, or none that says what to do. */
  evolutionTaskOf(cardId: string): BenchmarkTask | null;
  /** Has the UI fetch again what it shows. */
  pushEvolutionChanged(change: EvolutionChange): void;
  /** Forgets what is still waiting to be pushed. */
  cancelPushes(): void;
}

export const createEvolutionFeed = (ctx: WholeContext): EvolutionFeed => {
  const { state, store, now } = ctx;
  let pending: EvolutionChange[] = [];
  let timer: NodeJS.Timeout | undefined;

  const takePending = () => {
    clearTimeout(timer);
    timer = undefined;
    const changes = pending;
    pending = [];
    return changes;
  };

  return {
    attachEvolution: createEvolutionAttachment(ctx),
    noteMaestroPaneMessage: (paneId) => state.observers.paneMessaged(paneId, 'maestro'),

    evolutionTaskOf(cardId) {
      const card = state.board.findBoardCard(cardId);
      return card ? benchmarkTask(card) : null;
    },

    pushEvolutionChanged(change) {
      pending.push(change);
      timer ??= setTimeout(
        () => store.push('evolution:changed', mergeEvolutionChanges(takePending(), now())),
        PUSH_WINDOW_MS,
      ).unref();
    },

    cancelPushes: () => void takePending(),
  };
};
