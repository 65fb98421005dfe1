import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { BOT_TEACH_ERROR_CODES } from '@halvek/shared/domain/teach/recording';
import { BotError } from '../state/core/errors.ts';

export const invalid = (message: string) => new BotError(BOT_TEACH_ERROR_CODES.INVALID, message);
export const notFound = (what: string) => new BotError(BOT_ERROR_CODES.NOT_FOUND, `${what} not found`);
