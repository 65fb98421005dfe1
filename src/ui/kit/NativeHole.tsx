import { type ReactNode, type RefObject, useEffect, useRef } from 'react';
import { useNativeViewsSuspended } from '../store/nativeViews.ts';

/** A rectangle of the page, in its own pixels. */
export interface ViewBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}
export type ReportBounds = (bounds: ViewBounds, visible: boolean) => void;

interface NativeHoleProps {
  /** Tells the main process where the web page belongs; nobody waits for its answer. */
  report: ReportBounds;
  /** The view's own reasons; while menus and dialogs are open it hides by itself. */
  visible?: boolean;
  /** Seen only while the page is hidden. */
  children?: ReactNode;
  className?: string;
}

/** The place of a web page. The main process lays the page over it, above everything that the UI draws. */
export function NativeHole({ report, visible = true, children, className = '' }: NativeHoleProps) {
  const hole = useRef<HTMLDivElement>(null);
  const suspended = useNativeViewsSuspended();
  useNativeViewBounds(hole, visible && !suspended, report);
  return (
    <div ref={hole} className={`browser-hole ${className}`}>
      {(!visible || suspended) && children}
    </div>
  );
}

/** Size changes and scrolling are noticed at once, other moves within this time. */
const POLL_MS = 300;

/** Reports where `element` is, as long as it exists, and at its end that the page has to hide. */
export const useNativeViewBounds = (
  element: RefObject<HTMLElement | null>,
  visible: boolean,
  report: ReportBounds,
): void => {
  const latest = useRef(report);
  useEffect(() => {
    latest.current = report;
  });
  useEffect(() => {
    const hole = element.current;
    if (!hole) return;
    const frames = clippingParents(hole);
    let lastKey = '';
    let lastBounds: ViewBounds | null = null;
    const measure = () => {
      const bounds = visiblePart(hole, frames);
      const key = [bounds.x, bounds.y, bounds.width, bounds.height].map(Math.trunc).join();
      if (key === lastKey) return;
      lastKey = key;
      if (bounds.width > 0 && bounds.height > 0) lastBounds = bounds;
      latest.current(bounds, visible);
    };
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(hole);
    const timer = setInterval(measure, POLL_MS);
    document.addEventListener('scroll', measure, { capture: true, passive: true });
    return () => {
      observer.disconnect();
      clearInterval(timer);
      document.removeEventListener('scroll', measure, { capture: true });
      if (lastBounds) latest.current(lastBounds, false);
    };
  }, [element, visible]);
};

const clippingParents = (element: HTMLElement): HTMLElement[] => {
  const parents: HTMLElement[] = [];
  for (let parent = element.parentElement; parent; parent = parent.parentElement) {
    if (getComputedStyle(parent).overflow !== 'visible') parents.push(parent);
  }
  return parents;
};

/** The page is not cut off by what scrolls around it: it would lie over bars and other panes. */
const visiblePart = (element: HTMLElement, frames: readonly HTMLElement[]): ViewBounds => {
  let { left, top, right, bottom } = element.getBoundingClientRect();
  for (const frame of frames) {
    const around = frame.getBoundingClientRect();
    left = Math.max(left, around.left);
    top = Math.max(top, around.top);
    right = Math.min(right, around.right);
    bottom = Math.min(bottom, around.bottom);
  }
  return { x: left, y: top, width: Math.max(0, right - left), height: Math.max(0, bottom - top) };
};
