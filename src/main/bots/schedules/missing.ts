import { isUnapproved } from '@halvek/shared/domain/bot/delegation';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import type { AppState } from '../../state/index.ts';
import { say } from './texts.ts';

/** What a run had to do without, as nobody was there to allow it; null when it had all. */
export const missingFor = ({ bots, web }: Pick<AppState, 'bots' | 'web'>, runId: string): string | null => {
  const nameOf = (botId: string) => bots.getBot(botId)?.name ?? '—';
  const hop = bots
    .listBotDelegations({ rootMessageId: runId })
    .find((row) => row.status === 'awaiting_approval' || isUnapproved(row));
  if (hop) return say('unapproved', { from: nameOf(hop.fromBotId), to: nameOf(hop.toBotId) });
  const login = web.listWebLoginRequests().find((one) => one.runId === runId && !isWebLoginTerminal(one.status));
  if (!login) return null;
  const account = web.getWebAccount(login.accountId)?.label ?? '—';
  return say(login.kind === 'approval' ? 'accountNotAllowed' : 'signedOut', { bot: nameOf(login.botId), account });
};
