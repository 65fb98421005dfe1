/** What watches over running missions. Each clock stands still until it is started. */
export { QaRecovery } from './qaRecovery.ts';
export { MissionUsageSampler } from './usageSampler.ts';
export { MissionWatchdog } from './watchdog.ts';
