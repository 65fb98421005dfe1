import type { BotJourneyEntitySummary, BotJourneyPlaybook } from '@halvek/shared/domain/bot/journey';
import { type DragEvent, useCallback, useMemo, useState } from 'react';
import { useTicker } from '../../kit/index.ts';
import { useText } from '../texts.ts';
import { boardColumns, DRAG_TYPE, groupByColumn, type JourneyColumn, moveTargetPatch, STATUS_TONE } from './columns.ts';
import { type CardActions, JourneyCard } from './JourneyCard.tsx';
import { columnName, waitLabel } from './labels.ts';

interface JourneyBoardProps extends CardActions {
  playbook: BotJourneyPlaybook;
  entities: readonly BotJourneyEntitySummary[];
  openId: string | null;
}

export function JourneyBoard({ playbook, entities, openId, ...actions }: JourneyBoardProps) {
  const t = useText();
  const now = useTicker(30_000);
  const columns = useMemo(() => boardColumns(playbook), [playbook]);
  const cards = useMemo(() => groupByColumn(entities, columns), [entities, columns]);
  const [draggedId, setDraggedId] = useState<string | null>(null);
  const [hovered, setHovered] = useState<JourneyColumn | null>(null);
  const onDrag = useCallback((entityId: string | null) => {
    setDraggedId(entityId);
    setHovered(null);
  }, []);
  const dragged = actions.busy ? undefined : entities.find(({ id }) => id === draggedId);

  const dropTarget = (column: JourneyColumn) =>
    dragged &&
    moveTargetPatch(dragged, column) && {
      'data-drop': hovered === column ? 'over' : 'open',
      onDragOver: (event: DragEvent) => {
        if (!event.dataTransfer.types.includes(DRAG_TYPE)) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
        setHovered(column);
      },
      onDragLeave: ({ currentTarget, relatedTarget }: DragEvent) => {
        if (hovered === column && !currentTarget.contains(relatedTarget as Node | null)) setHovered(null);
      },
      onDrop: (event: DragEvent) => {
        event.preventDefault();
        onDrag(null);
        actions.onMove(dragged, column);
      },
    };

  return (
    <div className="lanes">
      {columns.map((column) => {
        const own = cards.get(column.id) ?? [];
        return (
          <section
            key={column.id}
            className="lane journey-lane"
            data-kind={column.kind}
            aria-label={columnName(t, column)}
            {...dropTarget(column)}
          >
            <ColumnHeader column={column} count={own.length} />
            <ul className="lane-cards">
              {own.map((entity) => (
                <JourneyCard
                  key={entity.id}
                  {...{ entity, playbook, columns, now, onDrag, ...actions }}
                  current={column}
                  open={entity.id === openId}
                  dragging={entity.id === draggedId}
                />
              ))}
              {own.length === 0 && <li className="faint px-1 text-11">{t('bots.journey.board.emptyColumn')}</li>}
            </ul>
          </section>
        );
      })}
    </div>
  );
}

function ColumnHeader({ column, count }: { column: JourneyColumn; count: number }) {
  const t = useText();
  const stage = column.kind === 'stage' ? column : undefined;
  const wait = stage?.stage.minWaitMinutes;
  return (
    <header className="mb-2" title={stage?.stage.goal || undefined}>
      <div className="lane-head h-7">
        <span className={`cut ${column.kind === 'terminal' ? STATUS_TONE[column.status] : ''}`}>
          {columnName(t, column)}
        </span>
        <span className="count">{count}</span>
      </div>
      <p className="cut dim h-4 px-1 text-11">
        {stage?.last
          ? t('bots.journey.playbook.lastStage')
          : wait
            ? t('bots.journey.playbook.waitAfter', { wait: waitLabel(t, wait) })
            : stage && t('bots.journey.playbook.noWait')}
      </p>
    </header>
  );
}
