import { type RefObject, useEffect, useRef } from 'react';
import { isTopLayer, openLayer } from './layers.ts';

export type DismissReason = 'escape' | 'outside';

/**
 * Closes a menu or popover: by Escape, wherever the focus is, and by a press outside of `element`. The Escape ends here;
 * otherwise it would also close the view below or interrupt an agent.
 */
export const useDismiss = (
  element: RefObject<Element | null>,
  active: boolean,
  onDismiss: (reason: DismissReason) => void,
): void => {
  const dismiss = useRef(onDismiss);
  useEffect(() => {
    dismiss.current = onDismiss;
  });
  useEffect(() => {
    if (!active) return;
    const onKeyDown = (event: KeyboardEvent) => {
      if (event.key !== 'Escape' || !isTopLayer(dismiss)) return;
      event.preventDefault();
      event.stopPropagation();
      dismiss.current('escape');
    };
    const onMouseDown = (event: MouseEvent) => {
      if (!element.current?.contains(event.target as Node)) dismiss.current('outside');
    };
    const closeLayer = openLayer(dismiss);
    document.addEventListener('keydown', onKeyDown, { capture: true });
    document.addEventListener('mousedown', onMouseDown, { capture: true });
    return () => {
      closeLayer();
      document.removeEventListener('keydown', onKeyDown, { capture: true });
      document.removeEventListener('mousedown', onMouseDown, { capture: true });
    };
  }, [element, active]);
};
