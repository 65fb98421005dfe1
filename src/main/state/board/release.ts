import type { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { columnRole, GATE_COLUMN_ROLES } from '@halvek/shared/domain/columnRole';

/**
 * Frees the cards of panes that are gone, and gives back those that it changed. A card at a gate keeps its reviewer until
 * another one takes it.
 */
export const releaseCards = (
  held: readonly BoardCard[],
  columns: readonly BoardColumn[],
  why: (paneId: string) => string,
  now: number,
): BoardCard[] => {
  const gates = new Set(columns.filter((column) => GATE_COLUMN_ROLES.includes(columnRole(column))).map(({ id }) => id));
  return held.filter((card) => {
    const paneId = card.assigneePaneId;
    if (paneId === null || gates.has(card.columnId)) return false;
    Object.assign(card, { previousAssigneePaneId: paneId, assigneePaneId: null, updatedAt: now });
    card.activity.push({ at: now, actor: 'evu', message: `assignee released: ${why(paneId)}` });
    return true;
  });
};
