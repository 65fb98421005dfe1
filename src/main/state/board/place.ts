import type { BoardCard } from '@halvek/shared/domain/board';

/** Numbers the cards as they stand. Gives back those that had another number. */
const renumber = (column: readonly BoardCard[]): BoardCard[] => {
  const moved = column.filter((card, order) => card.order !== order);
  column.forEach((card, order) => (card.order = order));
  return moved;
};

/**
 * Puts the card into a column: at `order`, or last. Gives back the cards that have another order now; on a long board
 * these are few, and only they need to be saved.
 */
export const placeCard = (
  cards: readonly BoardCard[],
  card: BoardCard,
  columnId: string,
  order = Infinity,
): BoardCard[] => {
  const source: BoardCard[] = [];
  const target: BoardCard[] = [];
  for (const other of cards) {
    if (other === card) continue;
    if (other.columnId === columnId) target.push(other);
    else if (other.columnId === card.columnId) source.push(other);
  }
  for (const column of [source, target]) column.sort((a, b) => a.order - b.order); // one pass when it is in order
  const left = renumber(source);
  target.splice(Math.max(0, Math.min(order, target.length)), 0, card);
  card.columnId = columnId;
  return [...left, ...renumber(target)];
};

/** After the last one, also where deleted cards have left gaps. */
export const lastOrder = (cards: readonly BoardCard[], columnId: string): number => {
  const column = cards.filter((card) => card.columnId === columnId);
  return column.reduce((order, card) => Math.max(order, card.order + 1), column.length);
};

/** The card and all that hang below it. Loops in a damaged file end. */
export const withDescendants = (cards: readonly BoardCard[], cardId: string): string[] => {
  const ids = new Set([cardId]);
  for (let size = 0; size < ids.size;) {
    size = ids.size;
    for (const { id, parentId } of cards) if (parentId !== null && ids.has(parentId)) ids.add(id);
  }
  return [...ids];
};

/** Whether the card is `fromId` or stands above it. */
export const isAncestor = (cards: readonly BoardCard[], cardId: string, fromId: string): boolean => {
  const seen = new Set<string>();
  let id: string | null | undefined = fromId;
  while (id && id !== cardId && !seen.has(id)) {
    seen.add(id);
    id = cards.find((card) => card.id === id)?.parentId;
  }
  return id === cardId;
};
