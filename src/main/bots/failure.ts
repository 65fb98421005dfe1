import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { BotError } from '../state/core/errors.ts';

export interface BotFailure {
  code: string;
  message: string;
  /** As a provider that wants fewer requests has said. */
  retryAfterSec?: number | null;
}

export const failureOf = (error: unknown): BotFailure => ({
  code: error instanceof BotError ? error.code : BOT_ERROR_CODES.RUNTIME_UNAVAILABLE,
  message: error instanceof Error ? error.message : String(error),
});
