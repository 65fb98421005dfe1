import { type RefObject, useLayoutEffect, useState } from 'react';

export const MIN_SPACER_PX = 40;
export const HYSTERESIS_PX = 24;

interface CompactElements {
  /** The free room beside the chips. */
  spacer: RefObject<HTMLElement | null> | undefined;
  cluster: RefObject<HTMLElement | null>;
  /** A copy that always has the full width. */
  measure: RefObject<HTMLElement | null>;
}

/** Between the two widths it stays as it is, or the chips would flicker while the window is resized. */
export const nextCompact = (
  compact: boolean,
  available: number,
  fullWidth: number,
  minSpacer = MIN_SPACER_PX,
  hysteresis = HYSTERESIS_PX,
): boolean => {
  const enterAt = fullWidth + minSpacer;
  return compact ? available <= enterAt + hysteresis : available < enterAt;
};

/** Whether the chips have to fold into one. `ready`: there are chips to measure. */
export const useIsCompact = (
  { spacer, cluster, measure }: CompactElements,
  ready: boolean,
  minSpacer = MIN_SPACER_PX,
  hysteresis = HYSTERESIS_PX,
): boolean => {
  const [compact, setCompact] = useState(false);
  useLayoutEffect(() => {
    const [free, shown, full] = [spacer?.current, cluster.current, measure.current];
    if (!ready || !free || !shown || !full || typeof ResizeObserver === 'undefined') return;
    const width = (element: HTMLElement) => element.getBoundingClientRect().width;
    const decide = () =>
      setCompact((old) => nextCompact(old, width(free) + width(shown), width(full), minSpacer, hysteresis));
    decide(); // before the first picture, or a narrow bar would show all chips for a moment
    const observer = new ResizeObserver(decide);
    for (const element of [free, shown, full]) observer.observe(element);
    return () => observer.disconnect();
  }, [spacer, cluster, measure, ready, minSpacer, hysteresis]);
  return compact;
};
