import type { AppState } from '../../state/index.ts';

/** What a maestro knows of its panes. It is not woken to hear it again. */
export const paneNews = ({ panes }: Pick<AppState, 'panes'>) => {
  const told = new Map<string, string>();
  /** Their coming to rest says nothing new: they were given no work yet, or have reported how it ended. */
  const settled = new Set<string>();
  /** The pane that was last sent a card. */
  const sentTo = new Map<string, string>();
  /** By pane, how many prompts are on their way to it. */
  const onTheWay = new Map<string, number>();

  const looksOf = (paneId: string) => `${panes.findPane(paneId)?.status} ${panes.paneStatusChanges(paneId)}`;
  const keyOf = (paneIds: readonly string[]) => `all ${[...paneIds].sort().join(' ')}`;
  const looksOfAll = (paneIds: readonly string[]) => paneIds.map(looksOf).sort().join();

  return {
    /** Whether the pane has come to rest since the maestro last heard of it. */
    isNews: (paneId: string) => !settled.has(paneId) && told.get(paneId) !== looksOf(paneId),
    tell: (paneId: string) => void told.set(paneId, looksOf(paneId)),
    /** Whether it is new that all of these rest. */
    isRestNews: (paneIds: readonly string[]) => told.get(keyOf(paneIds)) !== looksOfAll(paneIds),
    tellRest: (paneIds: readonly string[]) => void told.set(keyOf(paneIds), looksOfAll(paneIds)),
    /** Some programs make the calls of a model at the same time: a wait must not find the pane at rest before it begins. */
    isBeingSent: (paneId: string) => (onTheWay.get(paneId) ?? 0) > 0,
    async whileSending<T>(paneId: string, send: () => Promise<T>): Promise<T> {
      onTheWay.set(paneId, (onTheWay.get(paneId) ?? 0) + 1);
      try {
        return await send();
      } finally {
        onTheWay.set(paneId, onTheWay.get(paneId)! - 1);
      }
    },
    settle: (paneId: string) => void settled.add(paneId),
    /** Before a prompt is sent: an agent may be done with it before the sending returns. */
    willWork(paneId: string, cardId?: string) {
      if (settled.delete(paneId)) told.set(paneId, looksOf(paneId));
      if (cardId) sentTo.set(cardId, paneId);
    },
    /** A prompt that waited in line has its turn: what the pane has reported until now was about earlier work. */
    works: (paneId: string) => void settled.delete(paneId),
    wasSent: (cardId: string, paneId: string | null) => paneId !== null && sentTo.get(cardId) === paneId,
  };
};
