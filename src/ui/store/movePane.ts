import type { WithId } from './reconcile.ts';

/** The list with `from` at the place that `to` has now; the others keep their order. */
export const movePane = <T extends WithId>(panes: T[], from: string, to: string): T[] => {
  const pane = panes.find(({ id }) => id === from);
  const place = panes.findIndex(({ id }) => id === to);
  if (!pane || place < 0 || from === to) return panes;
  return panes.filter(({ id }) => id !== from).toSpliced(place, 0, pane);
};
