import { MAX_WEB_ACCOUNT_LABEL } from '@halvek/shared/domain/web/account';
import { isWebLoginTerminal, type WebLoginRequest } from '@halvek/shared/domain/web/login';
import { own } from '@halvek/shared/values';
import type { BotTurnContext, TurnNews } from '../../bots/contract.ts';
import type { WebRecords } from '../../state/web/index.ts';
import { nextAfterRequest, reachingUser } from './advice.ts';
import { neutralizeWebLine } from './fence.ts';

/** No reason to wait now: they may have written about something else. */
const OPEN = {
  pending:
    'they have not answered it yet. Its card stays, and you hear of the answer. Only if you need the account for what you do now, ask again.',
  browser_open:
    'they have opened the browser, and not said yet that they are in. If they say so, pass it on with web_login_confirm.',
};

/** Its account may have been removed since, and the request with it. */
export const noteHeard = (web: WebRecords, { id, isUnread }: WebLoginRequest): void => {
  if (isUnread && web.getWebLoginRequest(id)) web.updateWebLoginRequest(id, { isUnread: false });
};

/** The requests of a bot for the thread that it answers in: those that wait for the person, and what they said meanwhile. */
export const loginNews = (web: WebRecords, turn: BotTurnContext): TurnNews[] =>
  web
    .listWebLoginRequests({ botId: turn.botId })
    .filter(({ conversationId }) => conversationId === turn.conversationId)
    .filter(({ status, isUnread }) => isUnread || !isWebLoginTerminal(status))
    .map((request) => {
      const { id, accountId, status } = request;
      const account = web.getWebAccount(accountId);
      const label = JSON.stringify(neutralizeWebLine(account?.label ?? '', MAX_WEB_ACCOUNT_LABEL));
      const next = own<string>(OPEN, status) ?? nextAfterRequest(request, false, account?.durability);
      return {
        text: `[EVU] Your request to the user for the account ${label} (requestId ${id}, accountId ${accountId}): ${reachingUser(turn, next)}`,
        heard: () => noteHeard(web, request),
      };
    });
