/** Waits for the work, or gives null as soon as the signal fires. The work may hear of it later, or not at all. */
export const unlessAborted = <T>(work: Promise<T>, signal: AbortSignal): Promise<T | null> => {
  const { promise: aborted, resolve } = Promise.withResolvers<null>();
  const stop = () => resolve(null);
  signal.addEventListener('abort', stop);
  if (signal.aborted) stop();
  // A combined signal stays in memory for as long as somebody listens to it.
  return Promise.race([work, aborted]).finally(() => signal.removeEventListener('abort', stop));
};
