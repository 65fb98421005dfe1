import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import type { BotSchedules } from '../../state/bots/index.ts';
import { BotError } from '../../state/core/errors.ts';

export const notFound = (what: string, id: string): never => {
  throw new BotError(BOT_ERROR_CODES.NOT_FOUND, `${what} ${id} not found`);
};

export const requireSchedule = (schedules: BotSchedules, scheduleId: string): BotSchedule =>
  schedules.getBotSchedule(scheduleId) ?? notFound('schedule', scheduleId);

export const scheduleOfConversation = (schedules: BotSchedules, conversationId: string): BotSchedule | undefined =>
  schedules.listBotSchedules().find((schedule) => schedule.conversationId === conversationId);
