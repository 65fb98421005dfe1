import { z } from 'zod';
import { count, epochMs, text, trimmedText } from '../../schema.ts';
import { MAX_BOT_ERROR_MESSAGE, MAX_BOT_MESSAGE } from './bot.ts';

export const BOT_SCHEDULE_MIN_MINUTES = 5;
export const BOT_SCHEDULE_MAX_MINUTES = 30 * 24 * 60;
export const MAX_BOT_SCHEDULE_NAME = 80;

export const BotScheduleUnit = z.enum(['minutes', 'hours', 'days']);
export type BotScheduleUnit = z.infer<typeof BotScheduleUnit>;

export const MINUTES_PER_UNIT: Record<BotScheduleUnit, number> = { minutes: 1, hours: 60, days: 24 * 60 };

export const botScheduleIntervalMinutes = (every: { value: number; unit: BotScheduleUnit }): number =>
  every.value * MINUTES_PER_UNIT[every.unit];

export const botScheduleIntervalMs = (every: BotScheduleEvery): number => botScheduleIntervalMinutes(every) * 60_000;

export const BotScheduleEvery = z.object({ value: z.int().positive(), unit: BotScheduleUnit }).refine((every) => {
  const minutes = botScheduleIntervalMinutes(every);
  return minutes >= BOT_SCHEDULE_MIN_MINUTES && minutes <= BOT_SCHEDULE_MAX_MINUTES;
}, 'interval must be between 5 minutes and 30 days');
export type BotScheduleEvery = z.infer<typeof BotScheduleEvery>;

/** How a schedule's last firing went. */
export const BotScheduleStatus = z.enum([
  'ok',
  'skipped_busy', // the bot was busy, so no run started
  'failed',
  'no_progress', // the run ended without using a tool
  'interrupted', // the app was gone before the run had ended; stands from its start
]);
export type BotScheduleStatus = z.infer<typeof BotScheduleStatus>;

export const scheduleName = trimmedText(1, MAX_BOT_SCHEDULE_NAME);
export const scheduleBriefing = trimmedText(1, MAX_BOT_MESSAGE);

/** A run in flight, so that a view opened later can follow it. */
export const BotActiveRun = z.object({
  runId: z.string(),
  conversationId: z.string(),
  botId: z.string(),
  startedAt: epochMs(),
  trigger: z.enum(['schedule', 'manual', 'chat']),
});
export type BotActiveRun = z.infer<typeof BotActiveRun>;

/** A briefing that a bot runs by itself, again and again, in a thread of its own. */
export const BotSchedule = z.object({
  id: z.string(),
  botId: z.string(),
  name: scheduleName,
  briefing: scheduleBriefing,
  every: BotScheduleEvery,
  enabled: z.boolean(),
  conversationId: z.string().nullable(), // null until the first run
  createdAt: epochMs(),
  updatedAt: epochMs(),
  lastRunAt: epochMs().nullable(),
  nextRunAt: epochMs().nullable(), // null while disabled
  lastStatus: BotScheduleStatus.nullable(),
  lastError: z.object({ code: z.string(), message: text(MAX_BOT_ERROR_MESSAGE) }).nullable(),
  runCount: count(),
});
export type BotSchedule = z.infer<typeof BotSchedule>;

export const BotScheduleInput = z.object({
  botId: z.string(),
  name: scheduleName,
  briefing: scheduleBriefing,
  every: BotScheduleEvery,
  enabled: z.boolean().default(true),
});
export type BotScheduleInput = z.infer<typeof BotScheduleInput>;

export const BotSchedulePatch = BotSchedule.pick({ name: true, briefing: true, every: true, enabled: true }).partial();
export type BotSchedulePatch = z.infer<typeof BotSchedulePatch>;
