import { setImmediate as yieldToLoop } from 'node:timers/promises';

const DRAIN_SLICE_MS = 20;

/** Runs tasks one after the other, so that what is written keeps the order of the events. */
export const createQueue = (onFailure: (error: unknown) => void, afterEach: () => void) => {
  const tasks: (() => unknown)[] = [];
  let running: Promise<void> | null = null;

  const drain = async () => {
    let sliceStart = performance.now();
    // A task keeps its place while it runs: one that it adds then starts no second drain.
    for (; tasks.length > 0; tasks.shift()) {
      await Promise.try(tasks[0]!).catch(onFailure);
      afterEach();
      if (performance.now() - sliceStart < DRAIN_SLICE_MS) continue;
      await yieldToLoop();
      sliceStart = performance.now();
    }
  };

  return {
    add: (task: () => unknown): void => {
      if (tasks.push(task) === 1) running = drain();
    },
    flush: async (): Promise<void> => {
      while (tasks.length > 0) await running;
    },
  };
};
