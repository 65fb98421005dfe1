import { atMost } from '../common/atMost.ts';

/** A service that hangs holds the end of the app back no longer than this. */
const SHUTDOWN_CAP_MS = 4000;

/** Each is told to stop in this order, without waiting for the one before it. */
const ORDER = [
  'machineMemory',
  'evidence',
  'clis',
  'usage',
  'context',
  'teach',
  'schedules',
  'assistant',
  'state',
  'evolution',
  'bots',
  'web',
  'plugins',
  'tools',
  'companion',
  'phone',
  'images',
  'decisions',
  'desktopControl',
  'updates',
] as const;

/** How to stop what has been made so far. The boot enters each at once, as it may fail or be cut short. */
export type Stops = Partial<Record<(typeof ORDER)[number], () => unknown>>;

/**
 * Stops everything that owns child processes, sockets, timers or open files. It happens once: whoever asks again, by the
 * window, the updater or a signal, waits for the same end. It never rejects.
 */
export const createShutdown = (stops: Stops, capMs = SHUTDOWN_CAP_MS): (() => Promise<void>) => {
  let running: Promise<void> | undefined;
  return () => {
    if (!running && stops.state) running = stopAll(stops, capMs);
    return running ?? Promise.resolve(); // there was nothing yet to stop
  };
};

const stopAll = async (stops: Stops, capMs: number): Promise<void> => {
  const stopped = Promise.allSettled(ORDER.map(async (name) => stops[name]?.())); // one that fails keeps no other going
  await atMost(capMs, stopped);
};
