/** How much of the subscriptions' windows a mission has used, from readings that only tell how full a window is. */
import type { MissionUsageWindow } from '@halvek/shared/domain/mission';
import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';

type Reading = Pick<MissionUsageWindow, 'adapter' | 'kind'> & { utilization: number };

/** The first reading counts for nothing: others have used that much. A lower one means that the window began anew. */
export const accumulateWindowUsage = (
  previous: MissionUsageWindow | undefined,
  { adapter, kind, utilization }: Reading,
  now: number,
): MissionUsageWindow => {
  const { consumedPct = 0, lastUtilization = utilization, resets = 0 } = previous ?? {};
  const isReset = utilization < lastUtilization;
  return {
    adapter,
    kind,
    consumedPct: consumedPct + (isReset ? utilization : utilization - lastUtilization),
    lastUtilization: utilization,
    resets: resets + (isReset ? 1 : 0),
    updatedAt: now,
  };
};

/** The very same list when nothing could be read. */
export const accumulateMissionUsage = (
  current: MissionUsageWindow[],
  readings: readonly Pick<ProviderSubscriptionUsage, 'adapter' | 'source' | 'windows'>[],
  now: number,
): MissionUsageWindow[] => {
  const read = readings
    .filter(({ source }) => source !== 'unavailable')
    .flatMap(({ adapter, windows }) => windows.map(({ kind, utilization }) => ({ adapter, kind, utilization })))
    .filter(({ kind }) => kind !== 'weekly_model'); // a part of the weekly window
  return read.reduce((list, reading) => {
    const isSame = ({ adapter, kind }: MissionUsageWindow) => adapter === reading.adapter && kind === reading.kind;
    const next = accumulateWindowUsage(list.find(isSame), reading, now);
    return list.some(isSame) ? list.map((window) => (isSame(window) ? next : window)) : [...list, next];
  }, current);
};
