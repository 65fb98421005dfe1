import type { BotJourneyEntitySummary, BotJourneyPlaybook } from '@halvek/shared/domain/bot/journey';
import { GripVertical } from 'lucide-react';
import { memo } from 'react';
import { openByKey } from '../../kit/openByKey.ts';
import { useText } from '../texts.ts';
import { DRAG_TYPE, isTerminal, type JourneyColumn, moveTargetPatch, STATUS_TONE } from './columns.ts';
import { CopyKey } from './CopyKey.tsx';
import { columnName, dueText, eventText, visibleFields } from './labels.ts';

export interface CardActions {
  busy: boolean;
  onOpen: (entityId: string) => void;
  onMove: (entity: BotJourneyEntitySummary, column: JourneyColumn) => void;
}

interface JourneyCardProps extends CardActions {
  entity: BotJourneyEntitySummary;
  playbook: BotJourneyPlaybook;
  columns: readonly JourneyColumn[];
  current: JourneyColumn;
  now: number;
  open: boolean;
  dragging: boolean;
  onDrag: (entityId: string | null) => void;
}

function Card({ entity, playbook, columns, current, now, busy, open, dragging, ...on }: JourneyCardProps) {
  const t = useText();
  const { label, status, lastEvent } = entity;
  const targets = columns.filter((column) => column !== current && moveTargetPatch(entity, column));
  return (
    <li
      className={`card board-card journey-card ${open ? 'is-selected' : ''} ${dragging ? 'opacity-40' : ''}`}
      draggable={!busy}
      onDragStart={({ dataTransfer }) => {
        dataTransfer.setData(DRAG_TYPE, entity.id);
        dataTransfer.effectAllowed = 'move';
        on.onDrag(entity.id);
      }}
      onDragEnd={() => on.onDrag(null)}
    >
      <button
        type="button"
        className="row -my-1 min-h-6 gap-1 text-left"
        aria-current={open}
        onClick={() => on.onOpen(entity.id)}
      >
        <GripVertical className="icon icon-12 faint" />
        <b>{label}</b>
      </button>
      <CopyKey value={entity.key} />
      {!isTerminal(status) && (
        <p className="row wrap justify-between gap-y-0">
          <span className={STATUS_TONE[status]}>{t(`bots.journey.status.${status}`)}</span>
          <span className={entity.due ? 'accent' : 'dim'}>{dueText(t, entity, now)}</span>
        </p>
      )}
      {lastEvent && (
        <p className="dim line-clamp-2">
          {t(`bots.journey.event.${lastEvent.type}`)}
          {lastEvent.text && ` · ${eventText(t, lastEvent, playbook)}`}
        </p>
      )}
      {visibleFields(playbook, entity).map((field) => (
        <p key={field.key}>
          <span className="dim">{field.label}:</span> {field.value}
        </p>
      ))}
      <select
        className="input act-select"
        aria-label={t('bots.journey.board.moveTo', { name: label })}
        value=""
        disabled={busy}
        onKeyDown={openByKey}
        onChange={({ target }) =>
          on.onMove(
            entity,
            targets.find(({ id }) => id === target.value)!,
          )
        }
      >
        <option value="" hidden>
          {t('bots.journey.board.move')}
        </option>
        {targets.map((column) => (
          <option key={column.id} value={column.id}>
            {columnName(t, column)}
          </option>
        ))}
      </select>
    </li>
  );
}

/** Each reload brings all cards as new objects: only those that changed are drawn again. */
export const JourneyCard = memo(
  Card,
  ({ entity: before, ...old }, { entity, ...props }) =>
    Object.entries(props).every(([key, value]) => old[key as keyof typeof old] === value) &&
    (before === entity || JSON.stringify(before) === JSON.stringify(entity)),
);
