import { isUnapproved } from '@halvek/shared/domain/bot/delegation';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import type { AppState } from '../../state/index.ts';
import { say } from './texts.ts';

/**
 * What a run had to do without, as nobody was there to allow it; null when it had all. That includes what an earlier run
 * of the thread has asked for and still waits for: the bot does not ask again.
 */
export const missingFor = (
  { bots, web }: Pick<AppState, 'bots' | 'web'>,
  runId: string,
  conversationId: string,
): string | null => {
  const nameOf = (botId: string) => bots.getBot(botId)?.name ?? '—';
  const hops = bots
    .listBotDelegations()
    .filter((row) => row.rootMessageId === runId || row.conversationId === conversationId);
  const hop = hops.find(
    (row) => row.status === 'awaiting_approval' || (row.rootMessageId === runId && isUnapproved(row)),
  );
  if (hop) return say('unapproved', { from: nameOf(hop.fromBotId), to: nameOf(hop.toBotId) });
  const login = web
    .listWebLoginRequests()
    .filter(({ status }) => !isWebLoginTerminal(status))
    .find((one) => one.conversationId === conversationId || hops.some(({ id }) => id === one.delegationId));
  if (!login) return null;
  const account = web.getWebAccount(login.accountId)?.label ?? '—';
  return say(login.kind === 'approval' ? 'accountNotAllowed' : 'signedOut', { bot: nameOf(login.botId), account });
};
