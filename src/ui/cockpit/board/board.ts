/** What the board shows, worked out from the records. */
import {
  activityKind,
  type BoardCard,
  type BoardCardType,
  type BoardColumn,
  SECURITY_AGENT_ID,
} from '@halvek/shared/domain/board';
import { columnRole } from '@halvek/shared/domain/columnRole';
import type { Pane, PaneStatus } from '@halvek/shared/domain/pane';

export interface Lane {
  column: BoardColumn;
  cards: BoardCard[];
}

const byOrder = (a: { order: number }, b: { order: number }) => a.order - b.order;

export const groupCardsByColumn = (
  columns: readonly BoardColumn[],
  cards: readonly BoardCard[],
  missionId: string,
): Lane[] => {
  const own = Map.groupBy(
    cards.filter((card) => card.missionId === missionId),
    (card) => card.columnId,
  );
  return columns
    .filter((column) => column.missionId === missionId)
    .toSorted(byOrder)
    .map((column) => ({ column, cards: (own.get(column.id) ?? []).toSorted(byOrder) }));
};

/** How many cards hang directly on each one. */
export const childCounts = (cards: readonly BoardCard[]): ReadonlyMap<string, number> => {
  const counts = new Map<string, number>();
  for (const { parentId } of cards) if (parentId !== null) counts.set(parentId, (counts.get(parentId) ?? 0) + 1);
  return counts;
};

export type CardRole = 'dev' | 'reviewer' | 'qa' | 'security';

interface CardAssignee {
  role: CardRole;
  label: string;
  active: boolean;
}

export const REVIEWER_AGENT_ID = 'reviewer';
const DEAD_STATUSES: readonly PaneStatus[] = ['done', 'error'];

/** Who works on a card, or null. A reviewer that has the card while it is in QA stands there as a tester. */
export const resolveCardAssignee = (
  card: Pick<BoardCard, 'assigneePaneId'>,
  column: BoardColumn | undefined,
  panes: readonly Pane[],
): CardAssignee | null => {
  const pane = card.assigneePaneId !== null && panes.find(({ id }) => id === card.assigneePaneId);
  if (!pane) return null;
  return { role: roleOf(pane, column), label: pane.label, active: !DEAD_STATUSES.includes(pane.status) };
};

/** Who has delivered a card, when its pane may be closed. */
export const deliveredBy = ({ activity }: Pick<BoardCard, 'activity'>): string | undefined =>
  activity.find((entry) => activityKind(entry) === 'report' && entry.message.startsWith('report [done]'))?.actor;

const roleOf = ({ agentId }: Pane, column: BoardColumn | undefined): CardRole => {
  if (agentId === SECURITY_AGENT_ID) return 'security';
  if (agentId !== REVIEWER_AGENT_ID) return 'dev';
  return column && ['qa_wait', 'qa_test'].includes(columnRole(column) ?? '') ? 'qa' : 'reviewer';
};

export const TYPE_ACCENT: Readonly<Record<BoardCardType, string>> = {
  story: 'var(--brand-accent)',
  task: 'var(--color-agent-codex)',
  subtask: 'var(--color-agent-shell)',
};
export const ROLE_ACCENT: Readonly<Record<CardRole, string>> = {
  dev: 'var(--color-agent-codex)',
  reviewer: 'var(--color-warn)',
  qa: 'var(--color-online)',
  security: 'var(--color-error)',
};
