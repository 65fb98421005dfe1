import type { ReactNode, SyntheticEvent } from 'react';
import { createPortal } from 'react-dom';

const stop = (event: SyntheticEvent) => event.stopPropagation();

/**
 * Draws over the whole window. It stands at the end of the page, as "fixed" means fixed to the next element with a
 * transform. Presses and keys in there don't reach the components around its place in the code: they would drag the
 * pane below, for one.
 */
export function Overlay({ children }: { children: ReactNode }) {
  return createPortal(
    <div onPointerDown={stop} onMouseDown={stop} onKeyDown={stop}>
      {children}
    </div>,
    document.body,
  );
}
