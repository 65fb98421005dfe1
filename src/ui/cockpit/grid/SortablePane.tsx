import type { Pane } from '@halvek/shared/domain/pane';
import { useSortable } from '@dnd-kit/sortable';
import { CSS } from '@dnd-kit/utilities';
import { memo, type PointerEvent } from 'react';
import { PaneFrame } from './PaneFrame.tsx';

/** A pane is dragged by its bars, and so by its name. In its body the pointer selects text. */
const isHandle = (target: EventTarget): boolean =>
  target instanceof Element &&
  target.closest('.pane-head, .pane-foot') !== null &&
  !target.closest('button:not(.pane-name)');

/** One cell of the grid. */
export const SortablePane = memo(function SortablePane({ pane }: { pane: Pane }) {
  const { setNodeRef, listeners, transform, transition, isDragging } = useSortable({ id: pane.id });
  return (
    <div
      ref={setNodeRef}
      id={`cell-${pane.id}`}
      className={`pane-cell ${isDragging ? 'is-dragged' : ''}`}
      style={{ transform: CSS.Translate.toString(transform), transition }}
      onPointerDown={(event: PointerEvent) => {
        if (isHandle(event.target)) listeners?.onPointerDown?.(event);
      }}
    >
      <PaneFrame pane={pane} />
    </div>
  );
});
