import type { BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { CircleQuestionMark } from 'lucide-react';
import { memo } from 'react';
import { useText } from '../../texts.ts';
import { AssigneeChip, TypeBadge } from './CardBadges.tsx';

interface KanbanCardProps {
  card: BoardCard;
  column: BoardColumn;
  childCount: number;
  parentTitle: string | undefined;
  selected: boolean;
  onClick: (cardId: string) => void;
}

/** A card in its lane. Agents change the board all the time: only the changed cards are drawn again. */
export const KanbanCard = memo(function KanbanCard(props: KanbanCardProps) {
  const { card, column, childCount, parentTitle, selected, onClick } = props;
  const t = useText();
  const asks = card.questions.some(({ status }) => status === 'open');
  return (
    <button type="button" className="card board-card" aria-pressed={selected} onClick={() => onClick(card.id)}>
      <span className="row">
        <TypeBadge type={card.type} />
        {childCount > 0 && <span className="faint">{t('board.children', { count: childCount })}</span>}
        {asks && (
          <span className="warn ml-auto" title={t('board.questions')}>
            <CircleQuestionMark className="icon" role="img" aria-label={t('board.questions')} />
          </span>
        )}
      </span>
      <b>{card.title}</b>
      {parentTitle !== undefined && <span className="parent cut">↳ {parentTitle}</span>}
      <AssigneeChip card={card} column={column} />
    </button>
  );
});
