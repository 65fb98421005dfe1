import { type PointerEvent, useLayoutEffect, useRef, useState } from 'react';
import { type Point, saveHalvekPrefs, useHalvek } from '../store.ts';

const DRAG_THRESHOLD = 4;

const clampPosition = ({ x, y }: Point, { offsetWidth, offsetHeight }: HTMLElement): Point => ({
  x: Math.max(0, Math.min(x, innerWidth - offsetWidth)),
  y: Math.max(0, Math.min(y, innerHeight - offsetHeight)),
});

/**
 * Moves the overlay with the pointer and keeps it inside the window. Dropped on the sidebar, it goes back to its place
 * there. A press that does not move is a click.
 */
export const useDrag = (onClick: () => void) => {
  const ref = useRef<HTMLDivElement>(null);
  const gesture = useRef<{ id: number; start: Point; origin: Point } | null>(null);
  const [dragged, setDragged] = useState<Point | null>(null);
  const stored = useHalvek((state) => state.position);

  useLayoutEffect(() => {
    if (!stored) return;
    const keepInside = () => {
      const position = clampPosition(stored, ref.current!);
      if (position.x !== stored.x || position.y !== stored.y) saveHalvekPrefs({ position });
    };
    const sizes = new ResizeObserver(keepInside);
    sizes.observe(ref.current!);
    sizes.observe(document.documentElement);
    return () => sizes.disconnect();
  }, [stored]);

  const onPointerCancel = () => {
    gesture.current = null;
    setDragged(null);
  };
  const props = {
    ref,
    onPointerCancel,
    onPointerDown({ button, pointerId, clientX, clientY, target, currentTarget }: PointerEvent) {
      if (button !== 0 || (target as Element).closest('button')) return;
      gesture.current = {
        id: pointerId,
        start: { x: clientX, y: clientY },
        origin: currentTarget.getBoundingClientRect(),
      };
      currentTarget.setPointerCapture(pointerId);
    },
    onPointerMove({ pointerId, clientX, clientY, currentTarget }: PointerEvent<HTMLElement>) {
      if (gesture.current?.id !== pointerId) return;
      const { start, origin } = gesture.current;
      const [dx, dy] = [clientX - start.x, clientY - start.y];
      if (!dragged && Math.max(Math.abs(dx), Math.abs(dy)) <= DRAG_THRESHOLD) return;
      setDragged(clampPosition({ x: origin.x + dx, y: origin.y + dy }, currentTarget));
    },
    onPointerUp({ pointerId, clientX, clientY }: PointerEvent) {
      if (gesture.current?.id !== pointerId) return;
      const isHome = document.elementsFromPoint(clientX, clientY).some((element) => element.closest('.rail'));
      if (dragged) saveHalvekPrefs({ position: isHome ? null : dragged });
      else onClick();
      onPointerCancel();
    },
  };
  return { props, position: dragged ?? stored, isDragging: dragged !== null };
};
