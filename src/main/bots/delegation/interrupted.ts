import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import type { BotDelegations } from '../../state/bots/index.ts';
import { isOpen, leftQueue } from './guards.ts';

/** For the start: rows outlive the app and their turns do not, so an open one would look busy for ever. */
export const failInterrupted = (ledger: BotDelegations): void => {
  const error = { code: BOT_ERROR_CODES.INTERRUPTED, message: 'the app restarted while this task was running' };
  const now = Date.now();
  for (const row of ledger.listBotDelegations().filter(isOpen)) {
    ledger.upsertBotDelegation({
      ...row,
      status: 'failed',
      error,
      ...leftQueue(row),
      updatedAt: now,
      finishedAt: now,
      isUnread: true, // the person may still answer its question
    });
  }
};
