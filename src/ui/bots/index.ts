export { DesktopControlIndicator } from './DesktopControlIndicator.tsx';
export { acquireBotsLiveSync } from './liveSync.ts';
