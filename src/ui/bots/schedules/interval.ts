import {
  type BotScheduleEvery,
  type BotScheduleUnit,
  botScheduleIntervalMinutes,
  MINUTES_PER_UNIT,
} from '@halvek/shared/domain/bot/schedule';
import { relativeParts } from '../../kit/relativeTime.ts';
import type { Lookup } from '../texts.ts';

export const UNITS = ['minutes', 'hours', 'days'] as const;

/** In the largest unit that keeps the number whole. */
export const splitWait = (minutes: number): { value: number; unit: BotScheduleUnit } => {
  const unit = UNITS.findLast((one) => minutes > 0 && minutes % MINUTES_PER_UNIT[one] === 0) ?? 'minutes';
  return { value: minutes / MINUTES_PER_UNIT[unit], unit };
};

export const normalizeEvery = (every: BotScheduleEvery): BotScheduleEvery =>
  splitWait(botScheduleIntervalMinutes(every));

export const everyLabel = (t: Lookup, every: BotScheduleEvery): string => {
  const { value, unit } = normalizeEvery(every);
  return t(`bots.schedules.every.${unit}`, { count: value });
};

export const relativeLabel = (t: Lookup, at: number, now: number, kind: 'next' | 'last'): string => {
  const { key, count } = relativeParts(at, now);
  return key === 'now' ? t(`bots.schedules.${kind}.now`) : t(`bots.schedules.${kind}.${key}`, { count });
};
