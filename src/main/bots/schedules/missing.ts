import { isUnapproved } from '@halvek/shared/domain/bot/delegation';
import { WEB_ERROR_CODES } from '@halvek/shared/domain/web/guards';
import { isWebLoginTerminal } from '@halvek/shared/domain/web/login';
import { own } from '@halvek/shared/values';
import type { AppState } from '../../state/index.ts';
import { say } from './texts.ts';

/** The refusals that the person can lift. */
const HELD_UP = {
  [WEB_ERROR_CODES.GRANT_REQUIRED]: 'accountNotAllowed',
  [WEB_ERROR_CODES.SESSION_EXPIRED]: 'signedOut',
  [WEB_ERROR_CODES.BUSY]: 'accountInUse',
} as const;

/**
 * What a run had to do without, as nobody was there to allow it; null when it had all. What an earlier run still waits for
 * may be nothing to this one: if it is, the bot asks again, or is refused.
 */
export const missingFor = ({ bots, web }: Pick<AppState, 'bots' | 'web'>, runId: string): string | null => {
  const nameOf = (botId: string) => bots.getBot(botId)?.name ?? '—';
  const hop = bots
    .listBotDelegations({ rootMessageId: runId })
    .find((row) => row.status === 'awaiting_approval' || isUnapproved(row));
  if (hop) return say('unapproved', { from: nameOf(hop.fromBotId), to: nameOf(hop.toBotId) });
  const login = web.listWebLoginRequests().find((one) => one.runId === runId && !isWebLoginTerminal(one.status));
  const needs = [
    ...(login
      ? [{ ...login, why: login.kind === 'approval' ? ('accountNotAllowed' as const) : ('signedOut' as const) }]
      : []),
    ...web.webRefusals(runId).flatMap((refusal) => {
      const why = own<(typeof HELD_UP)[keyof typeof HELD_UP]>(HELD_UP, refusal.code);
      return why ? [{ ...refusal, why }] : [];
    }),
  ];
  const [need] = needs;
  return need
    ? say(need.why, { bot: nameOf(need.botId), account: web.getWebAccount(need.accountId)?.label ?? '—' })
    : null;
};
