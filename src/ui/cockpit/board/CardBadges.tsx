import type { BoardCard, BoardCardType, BoardColumn } from '@halvek/shared/domain/board';
import { columnRole } from '@halvek/shared/domain/columnRole';
import { useShallow } from 'zustand/react/shallow';
import { Badge } from '../../kit/index.ts';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { type CardRole, deliveredBy, resolveCardAssignee, ROLE_ACCENT, TYPE_ACCENT } from './board.ts';

export function TypeBadge({ type }: { type: BoardCardType }) {
  const t = useText();
  return <Badge accent={TYPE_ACCENT[type]}>{t(`board.type.${type}`)}</Badge>;
}

export function RoleBadge({ role }: { role: CardRole }) {
  const t = useText();
  return (
    <Badge accent={ROLE_ACCENT[role]} className="uppercase">
      {t(`board.role.${role}`)}
    </Badge>
  );
}

/** Who works on a card. It reads single values of the pane, whose record changes many times a minute. */
export function AssigneeChip({ card, column }: { card: BoardCard; column: BoardColumn | undefined }) {
  const t = useText();
  const assignee = useApp(useShallow((state) => resolveCardAssignee(card, column, state.panes)));
  if (!assignee && column && columnRole(column) === 'done') {
    return <span className="assignee is-inactive">{deliveredBy(card) ?? '—'}</span>; // nobody is missing
  }
  if (!assignee) {
    return (
      <span className="assignee">
        <Badge className="badge-dashed uppercase">{t('board.unassigned')}</Badge>
      </span>
    );
  }
  const { role, label, active } = assignee;
  return (
    <span
      className={`assignee ${active ? '' : 'is-inactive'}`}
      title={active ? undefined : t('board.assigneeInactive')}
    >
      <RoleBadge role={role} />
      <span className="cut">{label}</span>
      {!active && <span>{t('board.assigneeInactive')}</span>}
    </span>
  );
}
