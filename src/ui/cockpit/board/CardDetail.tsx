import type { BoardActivityEntry, BoardCard, BoardColumn } from '@halvek/shared/domain/board';
import { Maximize2, Minimize2, X } from 'lucide-react';
import { memo, useLayoutEffect, useRef, useState } from 'react';
import { Button, IconButton, useDismiss } from '../../kit/index.ts';
import { useText } from '../../texts.ts';
import { AssigneeChip, TypeBadge } from './CardBadges.tsx';
import { DetailSection, MarkdownSection } from './DetailSection.tsx';
import { EvidenceSection } from './Evidence.tsx';
import { QuestionChecklist } from './QuestionChecklist.tsx';
import { type TimeFormat, useTimeFormat } from './timeFormat.ts';

interface CardDetailProps {
  card: BoardCard;
  column: BoardColumn | undefined;
  columnTitle: string;
  parentTitle: string | undefined;
  onClose: () => void;
}

/** All of one card, beside the lanes or over them. */
export const CardDetail = memo(function CardDetail(props: CardDetailProps) {
  const { card, column, columnTitle, parentTitle, onClose } = props;
  const t = useText();
  const time = useTimeFormat();
  const [maximized, setMaximized] = useState(false);
  const panel = useRef<HTMLElement>(null);
  const body = useRef<HTMLDivElement>(null);
  useDismiss(panel, maximized, (reason) => {
    if (reason === 'escape') setMaximized(false);
  });
  useLayoutEffect(() => {
    if (body.current) body.current.scrollTop = 0; // another card begins at its top
  }, [card.id]);
  const resize = maximized ? t('board.restore') : t('board.maximize');
  return (
    <aside ref={panel} className={`panel detail ${maximized ? 'is-maximized' : ''}`} aria-label={card.title}>
      <header className="panel-head">
        <TypeBadge type={card.type} />
        <h2 className="cut grow" title={card.title}>
          {card.title}
        </h2>
        <IconButton label={resize} onClick={() => setMaximized(!maximized)}>
          {maximized ? <Minimize2 className="icon" /> : <Maximize2 className="icon" />}
        </IconButton>
        <IconButton label={t('common.close')} onClick={onClose}>
          <X className="icon" />
        </IconButton>
      </header>
      <div ref={body} className="panel-body">
        <DetailSection label={t('board.column')}>
          <p className="ink">{columnTitle}</p>
          {parentTitle !== undefined && <p className="dim">↳ {parentTitle}</p>}
        </DetailSection>
        <DetailSection label={t('board.assignee')}>
          <AssigneeChip card={card} column={column} />
        </DetailSection>
        {card.questions.length > 0 && (
          <DetailSection label={t('board.questions')}>
            <QuestionChecklist key={card.id} card={card} />
          </DetailSection>
        )}
        <MarkdownSection label={t('board.description')} text={card.description} empty={t('board.noDescription')} />
        <MarkdownSection label={t('board.docs')} text={card.docs} empty={t('board.noDocs')} />
        <EvidenceSection key={`${card.id} evidence`} card={card} time={time} />
        <DetailSection label={t('board.activity')}>
          <Activity key={card.id} entries={card.activity} time={time} />
        </DetailSection>
      </div>
    </aside>
  );
});

/** Two agents, or a plug-in that answers itself, can leave thousands of entries: each takes 0.9 ms to draw. */
const LAST_ENTRIES = 100;
const MORE_ENTRIES = 500;

function Activity({ entries, time }: { entries: readonly BoardActivityEntry[]; time: TimeFormat }) {
  const t = useText();
  const [shown, setShown] = useState(LAST_ENTRIES);
  if (entries.length === 0) return <p className="dim">{t('board.noActivity')}</p>;
  const earlier = Math.max(0, entries.length - shown);
  return (
    <>
      <ul className="activity">
        {entries
          .slice(earlier)
          .map(({ at, actor, message }, index) => (
            <li key={earlier + index}>
              <time>{time(at)}</time>
              <p>
                <span className="accent">{actor}</span> {message}
              </p>
            </li>
          ))
          .toReversed()}
      </ul>
      {earlier > 0 && (
        <Button className="justify-self-start" onClick={() => setShown(shown + MORE_ENTRIES)}>
          {t('board.earlierActivity', { count: earlier })}
        </Button>
      )}
    </>
  );
}
