import type { PaneEvent } from '@halvek/shared/domain/paneEvent';

/**
 * Twenty agents report many times a second, and each report would be a write to the store. This gathers them to one
 * write a frame, with the last event of each pane and kind.
 */
export const createPaneEventCoalescer = (flush: (events: PaneEvent[]) => void): ((event: PaneEvent) => void) => {
  const pending = new Map<string, PaneEvent>();
  let scheduled = false;
  return (event) => {
    if (event.type !== 'status' && event.type !== 'metrics' && event.type !== 'prompt') return;
    pending.set(`${event.paneId}:${event.type}`, event);
    if (scheduled) return;
    scheduled = true;
    requestAnimationFrame(() => {
      scheduled = false;
      const events = [...pending.values()];
      pending.clear();
      flush(events);
    });
  };
};
