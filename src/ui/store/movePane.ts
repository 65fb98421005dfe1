import type { WithId } from './reconcile.ts';

/** The list with `from` at the place that `to` has now; the others keep their order. */
export const movePane = <T extends WithId>(panes: T[], from: string, to: string): T[] => {
  const pane = panes.find(({ id }) => id === from);
  const place = panes.findIndex(({ id }) => id === to);
  if (!pane || place < 0 || from === to) return panes;
  return panes.filter(({ id }) => id !== from).toSpliced(place, 0, pane);
};

/** The new list in the order that the person has given the old one. What is new stays before the pane that follows it. */
export const keepArranged = <T extends WithId>(old: readonly T[], next: readonly T[]): T[] => {
  const now = new Map(next.map((pane) => [pane.id, pane]));
  const list = old.flatMap(({ id }) => now.get(id) ?? []);
  for (const [place, pane] of [...next.entries()].toReversed()) {
    const after = next[place + 1];
    if (!list.includes(pane)) list.splice(after ? list.indexOf(after) : list.length, 0, pane);
  }
  return list;
};
