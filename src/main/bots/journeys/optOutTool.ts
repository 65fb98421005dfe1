import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { BOT_JOURNEY_KEY_MAX, BOT_JOURNEY_MAX_SUPPRESSED } from '@halvek/shared/domain/bot/journey';
import { text } from '@halvek/shared/schema';
import { z } from 'zod';
import { defineTool, fail, type ToolDefinition } from '../../mcp/tool.ts';
import type { BotRuns, BotTurnContext, TurnNews } from '../contract.ts';
import { asKey, type OptOuts } from './optOuts.ts';

/** For every turn of a bot whom somebody has asked not to contact them: also a chat or a newsletter, which have no board. */
export const optOutNews = (optOuts: OptOuts, { chain }: BotTurnContext): TurnNews[] =>
  optOuts.of(chain).size === 0
    ? []
    : [
        {
          text: '[EVU] Some people have asked not to be contacted. Before you write to anybody, or contact them in any other way, call contact_opt_outs with their addresses.',
        },
      ];

const LEAVE_OUT = 'They have asked not to be contacted. Leave them out, and say so in your answer.';
const ASK_FIRST = `${LEAVE_OUT} Only if the user then says plainly that you may contact them again, pass change "remove", and do.`;

export const optOutTool = (optOuts: OptOuts, bots: Pick<BotRuns, 'activeRuns' | 'liveTurn'>): ToolDefinition =>
  defineTool({
    name: 'contact_opt_outs',
    title: 'Who must not be contacted',
    description:
      'Call it BEFORE you contact people in any way (message, mail, newsletter, invitation, call), for whomever you do it, with their addresses: `optedOut` are those who have asked not to be. When somebody asks you to stop and has no card on a board, record it at once with change "add".',
    input: z.object({
      keys: z
        .array(text(1, 4 * BOT_JOURNEY_KEY_MAX))
        .min(1)
        .max(500)
        .describe('E-mail addresses, profile URLs or handles'),
      change: z
        .enum(['add', 'remove'])
        .optional()
        .describe(
          '"add": they have asked not to be contacted. "remove": the user has said plainly, here in the chat, that they may be contacted again',
        ),
    }),
    callers: 'bot',
    bot: true,
    handler({ keys: given, change }, { botId }) {
      const keys = given.map(asKey);
      const turn = botId === null ? null : bots.liveTurn(botId);
      if (!turn) return fail(BOT_ERROR_CODES.UNAVAILABLE, 'This bot has no live turn. Do not retry.');
      const { chain, runId, delegationId } = turn;
      const run = bots.activeRuns().find((each) => each.runId === runId);
      const userIsHere = delegationId === null && run?.trigger === 'chat';
      if (change === 'remove' && !userIsHere)
        return fail(BOT_ERROR_CODES.UNAVAILABLE, 'Only the user can say that, in the chat or on the board.');
      for (const id of chain) {
        if (change === 'remove') optOuts.liftKeys(id, keys);
        else if (change === 'add' && !optOuts.add(id, keys))
          return fail(
            BOT_ERROR_CODES.UNAVAILABLE,
            `The list is full (${BOT_JOURNEY_MAX_SUPPRESSED}), so this is not recorded. Do not contact them, and tell the user.`,
          );
      }
      const known = optOuts.of(chain);
      const optedOut = given.filter((key) => known.has(asKey(key)));
      const hint = change !== 'add' && optedOut.length > 0 && (userIsHere ? ASK_FIRST : LEAVE_OUT);
      return { ok: true, optedOut, ...(hint && { hint }) };
    },
  });
