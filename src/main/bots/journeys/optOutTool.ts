import { randomUUID } from 'node:crypto';
import { BotMessage } from '@halvek/shared/domain/bot/conversation';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { BOT_JOURNEY_KEY_MAX } from '@halvek/shared/domain/bot/journey';
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import { defineTool, fail, type ToolDefinition } from '../../mcp/tool.ts';
import type { Bots } from '../../state/bots/index.ts';
import type { BotRuns, LiveTurn, TurnNews } from '../contract.ts';
import { asKey, companyIn, type OptOuts } from './optOuts.ts';
import { quote } from './quote.ts';

/** For every turn of a bot once somebody has asked not to be contacted: also a chat or a newsletter, which have no board. */
export const optOutNews = (optOuts: OptOuts): TurnNews[] =>
  optOuts.all().size === 0
    ? []
    : [
        {
          text: '[EVU] Some people have asked not to be contacted. Before you write to anybody, or contact them in any other way, call contact_opt_outs with their addresses.',
        },
      ];

const LEAVE_OUT = 'They have asked not to be contacted. Leave them out, and say so in your answer.';
const MAX_CARDS = 20;
/** In one run: a bot may call again before it ends its answer. */
const MAX_QUESTIONS = 20;

export const optOutTool = (
  optOuts: OptOuts,
  records: Bots,
  bots: Pick<BotRuns, 'activeRuns' | 'liveTurn'>,
): ToolDefinition => {
  /** In the thread, with a button that only the person can press. */
  const askUser = ({ botId, conversationId, runId }: LiveTurn, wanted: string[]) => {
    const { messages } = records.listBotMessages({ conversationId, limit: MAX_QUESTIONS });
    const asked = messages.flatMap((one) => (one.runId === runId ? (one.contactAgain ?? []) : []));
    const keys = wanted.filter((key) => !asked.includes(key));
    if (keys.length === 0) return;
    const words = `[The user is asked whether these may be contacted again: ${keys.join(', ')}]`;
    const fields = {
      id: randomUUID(),
      role: 'system',
      text: words,
      contactAgain: keys,
      createdAt: Date.now(),
    } as const;
    const message = records.appendBotMessage(BotMessage.parse({ ...fields, botId, conversationId, runId }));
    records.pushBotEvent({ type: 'message.appended', conversationId, message, at: message.createdAt });
  };

  /** What a new opt-out has stopped: the user may have meant a card that has another address. */
  const stopped = (keys: readonly string[]) => {
    const { cards, missing } = optOuts.find(keys);
    const boardOf = (scheduleId: string) => {
      const schedule = records.getBotSchedule(scheduleId);
      return `the board "${quote(schedule?.name ?? '', 80)}" of ${quote(records.getBot(schedule?.botId ?? '')?.name ?? '', 80)}`;
    };
    const everybodyAt = keys.flatMap(companyIn);
    const hints = [
      everybodyAt.length > 0 &&
        `Each e-mail address at ${everybodyAt.join(', ')} counts as opted out now. Whom you reach there in another way, such as by a profile, add one by one: this does not stop that.`,
      missing.length > 0 &&
        'Those under onNoCard stand on no card, and are noted as you wrote them. If somebody on a board is meant, ask the user for the address on the card, and add that.',
    ].filter(Boolean);
    return {
      stoppedOn: cards
        .slice(0, MAX_CARDS)
        .map(({ label, scheduleId }) => `the card "${quote(label, 80)}" on ${boardOf(scheduleId)}`),
      ...(missing.length > 0 && { onNoCard: missing }),
      ...(hints.length > 0 && { hint: hints.join(' ') }),
    };
  };

  return defineTool({
    name: 'contact_opt_outs',
    title: 'Who must not be contacted',
    description:
      'Call it BEFORE you contact people in any way (message, mail, newsletter, invitation, call), for whomever you do it, with their addresses: `optedOut` are those who have asked not to be. When somebody wants no more messages, or the user says so of them, record it at once with change "add": it holds for every bot.',
    input: z.object({
      keys: z
        .array(text(1, 4 * BOT_JOURNEY_KEY_MAX))
        .min(1)
        .max(500)
        .describe('E-mail addresses, profile URLs or handles; "acme.com" for everybody with an address there'),
      change: z
        .enum(['add', 'remove'])
        .optional()
        .describe(
          '"add": they have asked not to be contacted. "remove": the user wants them contacted again, and is asked to confirm it',
        ),
    }),
    callers: 'bot',
    bot: true,
    handler({ keys: given, change }, { botId }) {
      const keys = given.map(asKey);
      const turn = botId === null ? null : bots.liveTurn(botId);
      if (!turn) return fail(BOT_ERROR_CODES.UNAVAILABLE, 'This bot has no live turn. Do not retry.');
      if (change === 'add') optOuts.add(keys);
      const known = optOuts.all();
      const optedOut = given.filter((key) => known.has(asKey(key)));
      if (change === 'add') return { ok: true, optedOut, ...stopped(keys) };
      if (change === 'remove' && optedOut.length > 0) {
        const run = bots.activeRuns().find(({ runId }) => runId === turn.runId);
        if (turn.delegationId !== null || run?.trigger !== 'chat')
          return fail(BOT_ERROR_CODES.UNAVAILABLE, 'Only the user can say that, in a chat or on the board.');
        askUser(turn, optedOut.map(asKey));
        return fail(
          BOT_ERROR_CODES.NEEDS_PERMISSION,
          'Only the user can allow that. They are asked below your answer: tell them so, and contact nobody of these before.',
        );
      }
      return { ok: true, optedOut, ...(optedOut.length > 0 && { hint: LEAVE_OUT }) };
    },
  });
};
