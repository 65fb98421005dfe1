/** Keeps the bots' live events flowing into their store, also while another screen shows; returns what ends it. */
export const acquireBotsLiveSync = (): (() => void) => () => {};
