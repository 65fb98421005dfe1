import { MAX_BOT_MESSAGE } from '@halvek/shared/domain/bot/bot';
import {
  BOT_SCHEDULE_MAX_MINUTES,
  BOT_SCHEDULE_MIN_MINUTES,
  type BotSchedule,
  type BotScheduleEvery,
  type BotScheduleUnit,
  botScheduleIntervalMinutes,
  MAX_BOT_SCHEDULE_NAME,
} from '@halvek/shared/domain/bot/schedule';
import { normalizeEvery } from './interval.ts';

export interface ScheduleDraft {
  name: string;
  briefing: string;
  value: string; // as typed
  unit: BotScheduleUnit;
  enabled: boolean;
}

export const scheduleDraft = (schedule?: BotSchedule): ScheduleDraft => {
  if (!schedule) return { name: '', briefing: '', value: '1', unit: 'hours', enabled: true };
  const { value, unit } = normalizeEvery(schedule.every);
  return { name: schedule.name, briefing: schedule.briefing, value: String(value), unit, enabled: schedule.enabled };
};

/** An interval that the person has left alone stays as it is stored: the same time in another unit is planned anew. */
const everyOf = (draft: ScheduleDraft, schedule?: BotSchedule): BotScheduleEvery => {
  const shown = scheduleDraft(schedule);
  const isSame = schedule && draft.value === shown.value && draft.unit === shown.unit;
  return isSame ? schedule.every : { value: Number(draft.value), unit: draft.unit };
};

export const draftToInput = (draft: ScheduleDraft, schedule?: BotSchedule) => ({
  name: draft.name.trim(),
  briefing: draft.briefing.trim(),
  every: everyOf(draft, schedule),
  enabled: draft.enabled,
});

export const textError = (text: string, max: number): 'empty' | 'tooLong' | undefined =>
  text.trim() === '' ? 'empty' : text.trim().length > max ? 'tooLong' : undefined;

const everyError = (every: { value: number; unit: BotScheduleUnit }) => {
  if (!Number.isInteger(every.value) || every.value < 1) return 'invalid';
  const minutes = botScheduleIntervalMinutes(every);
  if (minutes < BOT_SCHEDULE_MIN_MINUTES) return 'tooShort';
  return minutes > BOT_SCHEDULE_MAX_MINUTES ? 'tooLongInterval' : undefined;
};

export const validateDraft = (draft: ScheduleDraft) =>
  ({
    name: textError(draft.name, MAX_BOT_SCHEDULE_NAME),
    briefing: textError(draft.briefing, MAX_BOT_MESSAGE),
    every: everyError(draftToInput(draft).every),
  }) as const;

export const hasErrors = (errors: object): boolean => Object.values(errors).some(Boolean);
