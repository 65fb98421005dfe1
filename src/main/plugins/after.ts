/** Runs something later, and gives back how to call that off. Tests hand in a clock of their own. */
export type After = (ms: number, run: () => void) => () => void;

export const afterRealTime: After = (ms, run) => {
  const timer = setTimeout(run, ms).unref();
  return () => clearTimeout(timer);
};
