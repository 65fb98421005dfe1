import { clampBotErrorMessage } from '@halvek/shared/domain/bot/bot';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import type { BotHarnessRunStatus } from '@halvek/shared/domain/bot/harness';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import type { BotRunEnding } from '../contract.ts';
import { say } from './texts.ts';

export type Outcome = Pick<BotSchedule, 'lastError'> & { lastStatus: BotHarnessRunStatus };

export const failedOutcome = ({ code, message }: { code: string; message: string }): Outcome => ({
  lastStatus: 'failed',
  lastError: { code, message: clampBotErrorMessage(message) },
});

/** `missing`: what the run had to do without. */
export const scheduleOutcomeOf = (
  { status, errorCode, errorMessage, toolUses }: BotRunEnding,
  missing: string | null,
): Outcome => {
  if (status === 'complete' && missing)
    return failedOutcome({ code: BOT_ERROR_CODES.NEEDS_PERMISSION, message: missing });
  // Without a tool, the bot has answered its briefing instead of doing it.
  if (status === 'complete') return { lastStatus: toolUses > 0 ? 'ok' : 'no_progress', lastError: null };
  if (status === 'canceled') return failedOutcome({ code: 'bots/canceled', message: say('stopped') });
  return failedOutcome({
    code: errorCode ?? BOT_ERROR_CODES.RUNTIME_UNAVAILABLE,
    message: errorMessage ?? say('failed'),
  });
};

/** It failed before it could do anything, so that another try repeats nothing. A busy provider is left alone. */
export const hasDoneNothing = ({ status, errorCode, toolUses }: BotRunEnding): boolean =>
  status === 'error' && toolUses === 0 && errorCode !== BOT_ERROR_CODES.RATE_LIMITED;
