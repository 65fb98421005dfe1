const last = new Map<string, Promise<unknown>>();

/**
 * Runs the work once all earlier work on the same thing (a file, a repository) has ended. Services that live for one
 * call only share the turns.
 */
export const inTurn = async <T>(thing: string, work: () => Promise<T>): Promise<T> => {
  const turn = (last.get(thing) ?? Promise.resolve()).then(work);
  const ended = turn.catch(() => {}); // a failure is its caller's, not that of the next one
  last.set(thing, ended);
  try {
    return await turn;
  } finally {
    if (last.get(thing) === ended) last.delete(thing);
  }
};

/** Settles when all work that has been asked for has ended: the app waits for it before it quits. */
export const turnsEnded = (): Promise<unknown> => Promise.all(last.values());
