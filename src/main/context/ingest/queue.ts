import { setImmediate as yieldToLoop } from 'node:timers/promises';

const SLICE_MS = 20;

/** To be awaited between the steps of long work: now and then, it lets the event loop turn. */
export const createPauses = (): (() => Promise<void>) => {
  let sliceStart = performance.now();
  return async () => {
    if (performance.now() - sliceStart < SLICE_MS) return;
    await yieldToLoop();
    sliceStart = performance.now();
  };
};

/** Runs tasks one after the other, so that what is written keeps the order of the events. */
export const createQueue = (onFailure: (error: unknown) => void, afterEach: () => void) => {
  const tasks: (() => unknown)[] = [];
  let running: Promise<void> | null = null;

  const drain = async () => {
    const pause = createPauses();
    // A task keeps its place while it runs: one that it adds then starts no second drain.
    for (; tasks.length > 0; tasks.shift()) {
      await Promise.try(tasks[0]!).catch(onFailure);
      afterEach();
      await pause();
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
