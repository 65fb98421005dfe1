import { once, type EventEmitter } from 'node:events';

/** Waits for the first of these events, and then listens no longer to the others. */
export const firstOf = <Events extends Record<keyof Events, unknown[]>>(
  emitter: EventEmitter<Events>,
  events: (keyof Events & string)[],
  over = new AbortController(),
): Promise<unknown> => Promise.race(events.map((event) => once(emitter, event, over))).finally(() => over.abort());
