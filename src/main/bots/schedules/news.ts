import type { BotSchedules } from '../../state/bots/index.ts';
import type { BotTurnContext, TurnNews } from '../contract.ts';
import { quote } from '../journeys/quote.ts';

/** For a bot's chat with the person: it would promise them what no run hears of. */
export const scheduleNews = (
  schedules: BotSchedules,
  { botId, conversationId, delegationId }: BotTurnContext,
): TurnNews[] => {
  const own = schedules.listBotSchedules(botId);
  if (own.length === 0 || delegationId !== null || own.some((one) => one.conversationId === conversationId)) return [];
  const names = own.map(({ name }) => `"${quote(name, 80)}"`).join(', ');
  return [
    {
      text: `[EVU] You also run on schedules (${names}), which keep notes of their own and hear nothing of this chat: what the user wants of them, or asks about their runs, they write in that schedule's conversation or briefing, under "Schedules" above this chat ("Agendamentos" in Portuguese).`,
    },
  ];
};
