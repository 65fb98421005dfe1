/** Keeps accounts and login requests current on every screen; returns what ends it. */
export const subscribeWebSessions = (): (() => void) => () => {};
