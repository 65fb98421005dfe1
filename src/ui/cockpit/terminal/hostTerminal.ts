import { leastRows, TallTerminal } from './tallTerminal.ts';
import { attachTerminal, detachTerminal } from './terminals.ts';

/**
 * Shows the pane's terminal in an element, and keeps the pane's program at the size that can be seen. While hidden, the
 * element has no size: the program would draw for twelve columns, and what it printed stayed broken.
 */
export const hostTerminal = (paneId: string, host: HTMLElement, focused: boolean): (() => void) => {
  const { terminal, fit } = attachTerminal(paneId, host, focused);
  const tall = new TallTerminal(paneId, terminal, host);
  let visible = true;
  let seen = ''; // the element's size
  let reported = ''; // the program's

  const synchronise = () => {
    if (host.clientWidth > 0 && host.clientHeight > 0) {
      try {
        const place = fit.proposeDimensions();
        if (place?.cols && place.rows) terminal.resize(place.cols, Math.max(place.rows, leastRows(paneId, place.cols)));
        tall.measure();
      } catch {
        // The next change of size tries again.
      }
    }
    const { cols, rows } = terminal;
    if (reported === `${cols} ${rows}`) return;
    reported = `${cols} ${rows}`;
    evu.pane.resize(paneId, cols, rows).catch(() => {}); // the next change reports again
  };
  const frame = requestAnimationFrame(synchronise);

  const sizes = new ResizeObserver(([entry]) => {
    if (!visible || !entry) return;
    const { width, height } = entry.contentRect;
    const size = `${Math.round(width)} ${Math.round(height)}`;
    if (size === seen) return;
    seen = size;
    synchronise();
  });
  sizes.observe(host);

  const visibility = new IntersectionObserver((records) => {
    const isVisible = records.at(-1)!.isIntersecting;
    if (isVisible === visible) return;
    visible = isVisible;
    if (!visible) return detachTerminal(paneId);
    attachTerminal(paneId, host);
    seen = '';
    synchronise();
  });
  visibility.observe(host);

  return () => {
    cancelAnimationFrame(frame);
    sizes.disconnect();
    visibility.disconnect();
    tall.dispose();
    detachTerminal(paneId);
  };
};
