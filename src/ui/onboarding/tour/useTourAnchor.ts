import { useLayoutEffect, useState } from 'react';
import type { Box } from './placement.ts';
import { findTourAnchor } from './steps.ts';

const sameRect = (a: Box | null, b: Box | null): boolean =>
  a === b ||
  (a !== null && b !== null && a.left === b.left && a.top === b.top && a.width === b.width && a.height === b.height);

/**
 * Where the element is now; null while it isn't there. The layout moves for many reasons, so anything that may have
 * moved it leads to one measurement in the next frame.
 */
export const useTourAnchor = (anchor: string | undefined): Box | null => {
  const [box, setBox] = useState<Box | null>(null);
  useLayoutEffect(() => {
    if (!anchor) return;
    let watched: Element | null = null;
    let frame = 0;
    const measure = () => {
      frame = 0;
      const element = findTourAnchor(anchor);
      if (element !== watched) {
        sizes.disconnect();
        if (element) sizes.observe(element);
        watched = element;
      }
      const next = element?.getBoundingClientRect() ?? null;
      setBox((old) => (sameRect(old, next) ? old : next));
    };
    const schedule = () => {
      frame ||= requestAnimationFrame(measure);
    };
    const sizes = new ResizeObserver(schedule);
    const tree = new MutationObserver(schedule);
    measure();
    tree.observe(document.body, {
      childList: true,
      subtree: true,
      attributeFilter: ['class', 'style', 'hidden', 'data-tour'],
    });
    addEventListener('resize', schedule);
    addEventListener('scroll', schedule, { capture: true }); // also those inside of panels
    return () => {
      cancelAnimationFrame(frame);
      sizes.disconnect();
      tree.disconnect();
      removeEventListener('resize', schedule);
      removeEventListener('scroll', schedule, { capture: true });
    };
  }, [anchor]);
  return anchor ? box : null;
};
