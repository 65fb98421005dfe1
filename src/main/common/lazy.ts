export interface Lazy<T> {
  (): Promise<T>;
  /** Starts nothing: for a stop, or a listener that has nothing to do before the first use. */
  ifMade(): T | null;
  /** As `ifMade`, but waits for one that is just being made. */
  ifAsked(): Promise<T | null>;
}

/** Makes something at its first use, so that it costs nothing before. After a failure the next use tries again. */
export const lazy = <T>(make: () => Promise<T>): Lazy<T> => {
  let making: Promise<T> | undefined;
  let made: T | null = null;
  const get = () =>
    (making ??= make().then(
      (value) => (made = value),
      (error: unknown) => {
        making = undefined;
        throw error;
      },
    ));
  return Object.assign(get, {
    ifMade: () => made,
    ifAsked: async () => (await making?.catch(() => null)) ?? null, // whoever asked has been told why
  });
};
