import { MAX_WEB_ACCOUNT_LABEL } from '@halvek/shared/domain/web/account';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import type { BotTurnContext, TurnNews } from '../../bots/contract.ts';
import type { WebRecords } from '../../state/web/index.ts';
import { nextAfterRequest, reachingUser } from './advice.ts';
import { neutralizeWebLine } from './fence.ts';

/** The requests of a bot for the thread that it answers in: those that wait for the person, and what they said meanwhile. */
export const loginNews = (web: WebRecords, turn: BotTurnContext): TurnNews[] =>
  web
    .listWebLoginRequests({ botId: turn.botId })
    .filter(({ conversationId }) => conversationId === turn.conversationId)
    .filter(({ status, isUnread }) => isUnread || !isWebLoginTerminal(status))
    .map((request) => {
      const { id, accountId, isUnread } = request;
      const account = web.getWebAccount(accountId);
      const label = JSON.stringify(neutralizeWebLine(account?.label ?? '', MAX_WEB_ACCOUNT_LABEL));
      const next = reachingUser(turn, nextAfterRequest(request, false, account?.durability));
      return {
        text: `[EVU] What came of your request to the user for the account ${label} (requestId ${id}, accountId ${accountId}): ${next}`,
        ...(isUnread && { heard: () => void web.updateWebLoginRequest(id, { isUnread: false }) }),
      };
    });
