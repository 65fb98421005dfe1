/** What the app needs of the bots at its start. It brings the store, but no screen and no markdown. */
export { announce } from './store/bots.ts';
export { acquireBotsLiveSync } from './store/liveSync.ts';
