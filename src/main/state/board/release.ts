import type { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { columnRole, GATE_COLUMN_ROLES } from '@halvek/shared/domain/columnRole';

/**
 * Frees the cards of panes that are gone, and gives back those that it changed. A card at a gate keeps its reviewer until
 * another one takes it; one that only its developer held there is free for the next reviewer.
 */
export const releaseCards = (
  held: readonly BoardCard[],
  columns: readonly BoardColumn[],
  why: (paneId: string) => string,
  now: number,
  isChecker = true,
): BoardCard[] => {
  const gates = new Set(columns.filter((column) => GATE_COLUMN_ROLES.includes(columnRole(column))).map(({ id }) => id));
  return held.filter((card) => {
    const paneId = card.assigneePaneId;
    const isAtGate = gates.has(card.columnId);
    if (paneId === null || (isAtGate && isChecker)) return false;
    Object.assign(card, { previousAssigneePaneId: paneId, assigneePaneId: null, updatedAt: now });
    if (isAtGate) card.qaOrphanedAt = now;
    card.activity.push({ at: now, actor: 'evu', message: `assignee released: ${why(paneId)}` });
    return true;
  });
};
