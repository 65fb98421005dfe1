import type { BoardCard } from '@halvek/shared/domain/board';
import { gateOf } from '@halvek/shared/domain/boardGate';
import type { Pane } from '@halvek/shared/domain/pane';
import { releaseCards } from '../board/release.ts';
import { keepUsage } from '../costs/arithmetic.ts';
import type { StateContext } from '../core/context.ts';
import type { Panes } from './index.ts';
import type { PaneFacts } from './facts.ts';

const idsOf = (cards: readonly BoardCard[]) => cards.map(({ id }) => id);

/** Takes a pane whose engine is done with it off the list; its spend stays with its mission, and in the sums of all. */
export const paneRemoval = ({ state, store }: StateContext<'costs'>, facts: PaneFacts) => {
  const dropPane = (pane: Pane) => {
    facts.forget(pane.id);
    const { panes, closedPanes } = store.snapshot;
    // Saved with the panes, or its spend would count twice after a crash.
    const missions = state.costs.retirePaneSpend(pane) && pane.missionId ? [pane.missionId] : [];
    const usage = keepUsage(closedPanes, pane) ? ({ meta: 'all' } as const) : {};
    panes.splice(panes.indexOf(pane), 1);
    panes.forEach((left, position) => (left.index = position + 1));
    store.changed({ show: [], save: { panes: 'all', missions, ...usage } }); // `showPanes` shows many at once
  };
  const showPanes = () => store.changed({ show: ['panes', 'closedPanes'], save: {} });
  const removePane = (pane: Pane) => {
    dropPane(pane);
    showPanes();
  };
  return { dropPane, showPanes, removePane };
};

export const paneClosing = (
  ctx: StateContext<'board' | 'halvek' | 'observers' | 'panes' | 'qaRecovery'>,
  { dropPane, showPanes, removePane }: ReturnType<typeof paneRemoval>,
): Pick<Panes, 'closePane' | 'closePanesWhere'> => {
  const { state, store } = ctx;

  const cardsOf = ({ id, missionId }: Pane) =>
    store.snapshot.boardCards.filter((card) => card.missionId === missionId && card.assigneePaneId === id);

  const release = (cards: readonly BoardCard[], { label, agentId }: Pane) => {
    const why = () => `pane ${label} closed while holding this card`;
    const released = releaseCards(cards, store.snapshot.boardColumns, why, ctx.now(), gateOf(agentId) !== null);
    if (released.length) state.board.pushBoard(idsOf(released));
  };

  return {
    async closePane(paneId) {
      const pane = state.panes.findPane(paneId);
      if (!pane) return false;
      if (pane.engine === 'halvek') state.halvek?.onPaneClosed(paneId);
      await ctx.panes.close(paneId);
      if (!state.panes.findPane(paneId)) return true; // another close took it meanwhile

      const cards = cardsOf(pane);
      release(cards, pane);
      state.observers.paneClosed(pane, { cardIds: idsOf(cards), alone: true });
      removePane(pane);
      state.qaRecovery?.tick();
      return true;
    },

    async closePanesWhere(matches) {
      let closed = false;
      try {
        for (let pane; (pane = store.snapshot.panes.find(matches));) {
          await ctx.panes.close(pane.id);
          if (!state.panes.findPane(pane.id)) continue;
          state.observers.paneClosed(pane, { cardIds: idsOf(cardsOf(pane)), alone: false });
          dropPane(pane);
          closed = true;
        }
      } finally {
        if (closed) showPanes();
      }
    },
  };
};
