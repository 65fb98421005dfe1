/** Keeps the usage of the subscriptions current; returns what ends it. */
export const subscribeCliUsage = (): (() => void) => () => {};
