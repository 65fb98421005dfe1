import { Columns3 } from 'lucide-react';
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { useApp } from '../../store/app.ts';
import { useText } from '../../texts.ts';
import { childCounts, groupCardsByColumn } from './board.ts';
import { CardDetail } from './CardDetail.tsx';
import { KanbanCard } from './KanbanCard.tsx';

/** The mission's cards in their lanes, and the chosen one in full. The agents move them; the person reads and answers. */
export function MissionKanban() {
  const missionId = useApp((state) => state.activeMissionId);
  return missionId !== null && <Board key={missionId} missionId={missionId} />;
}

function Board({ missionId }: { missionId: string }) {
  const t = useText();
  const columns = useApp((state) => state.boardColumns);
  const allCards = useApp((state) => state.boardCards);
  const [selectedId, setSelectedId] = useState<string | null>(null);
  const strip = useRef<HTMLDivElement>(null);

  const lanes = useMemo(() => groupCardsByColumn(columns, allCards, missionId), [columns, allCards, missionId]);
  const { cards, counts } = useMemo(() => {
    const own = allCards.filter((card) => card.missionId === missionId);
    return { cards: new Map(own.map((card) => [card.id, card])), counts: childCounts(own) };
  }, [allCards, missionId]);
  const selected = selectedId === null ? undefined : cards.get(selectedId);
  const titleOf = (id: string | null) => (id === null ? undefined : cards.get(id)?.title);

  const toggle = useCallback((id: string) => setSelectedId((old) => (old === id ? null : id)), []);
  const chosenTile = () => strip.current?.querySelector<HTMLElement>('[aria-pressed=true]');
  const close = useCallback(() => {
    const tile = chosenTile();
    flushSync(() => setSelectedId(null)); // below a maximised card, the tile could not take the focus
    tile?.focus({ preventScroll: true }); // the pressed button has gone with the panel
  }, []);
  useEffect(() => {
    // The first lanes of a mission near its end are empty, and its cards would lie outside the window.
    strip.current?.querySelector('.board-card')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }, []);
  useEffect(() => {
    if (selectedId === null) return;
    // The panel takes its room from the lanes, and so does a smaller window.
    const watcher = new ResizeObserver(() => chosenTile()?.scrollIntoView({ block: 'nearest', inline: 'nearest' }));
    watcher.observe(strip.current!);
    return () => watcher.disconnect();
  }, [selectedId]);

  if (lanes.length === 0) {
    return (
      <div className="empty flex-1">
        <Columns3 className="icon" />
        <b>{t('board.empty')}</b>
        <p>{t('board.emptyHint')}</p>
      </div>
    );
  }
  const column = selected && lanes.find((lane) => lane.column.id === selected.columnId)?.column;
  return (
    <div className="kanban">
      <div ref={strip} className="lanes">
        {lanes.map((lane) => (
          <section key={lane.column.id} className="lane" aria-label={lane.column.title}>
            <header className="lane-head">
              <span className="cut" title={lane.column.title}>
                {lane.column.title}
              </span>
              <span className="count">{lane.cards.length}</span>
            </header>
            <div className="lane-cards">
              {lane.cards.map((card) => (
                <KanbanCard
                  key={card.id}
                  card={card}
                  column={lane.column}
                  childCount={counts.get(card.id) ?? 0}
                  parentTitle={titleOf(card.parentId)}
                  selected={card.id === selectedId}
                  onClick={toggle}
                />
              ))}
            </div>
          </section>
        ))}
      </div>
      {selected && (
        <CardDetail
          card={selected}
          column={column}
          columnTitle={column?.title ?? '—'}
          parentTitle={titleOf(selected.parentId)}
          onClose={close}
        />
      )}
    </div>
  );
}
