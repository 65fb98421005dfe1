import { leastRows, TallTerminal } from './tallTerminal.ts';
import { attachTerminal, pauseTerminal, resumeTerminal } from './terminals.ts';

/**
 * Shows the pane's terminal in an element, and keeps the pane's program at the size that can be seen. While hidden, the
 * element has no size: the program would draw for twelve columns, and what it printed stayed broken.
 */
export const hostTerminal = (paneId: string, host: HTMLElement, focused: boolean): (() => void) => {
  const { terminal, fit } = attachTerminal(paneId, host, focused);
  const tall = new TallTerminal(paneId, terminal, host);
  let visible = false;
  let seen = ''; // the element's size
  let reported = ''; // the program's
  let frame = 0;

  const report = () => {
    const { cols, rows } = terminal;
    if (reported === `${cols} ${rows}`) return;
    reported = `${cols} ${rows}`;
    evu.pane.resize(paneId, cols, rows).catch(() => {}); // the next change reports again
  };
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
    report();
  };

  const sizes = new ResizeObserver(([entry]) => {
    if (!visible || !entry) return;
    const { width, height } = entry.contentRect;
    const size = `${Math.round(width)} ${Math.round(height)}`;
    if (size === seen) return;
    seen = size;
    synchronise();
  });
  sizes.observe(host);

  const show = () => {
    visible = true;
    seen = ''; // it may have changed while hidden, and change back
    attachTerminal(paneId, host);
    synchronise();
    resumeTerminal(paneId);
  };
  const visibility = new IntersectionObserver((records) => {
    cancelAnimationFrame(frame);
    if (records.at(-1)!.isIntersecting) {
      // The emulator looks by itself whether it can be seen. If it got a smaller size before it knows, it would take that
      // for a scroll by the person, and no longer follow its output.
      frame = requestAnimationFrame(show);
    } else {
      visible = false;
      pauseTerminal(paneId);
      report();
    }
  });
  visibility.observe(host);

  return () => {
    cancelAnimationFrame(frame);
    sizes.disconnect();
    visibility.disconnect();
    tall.dispose();
    pauseTerminal(paneId);
  };
};
