import { emptyBotJourney } from '@halvek/shared/domain/bot/journey';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import type { StateContext } from '../core/context.ts';
import type { BotSchedules } from './index.ts';
import { putRow } from './putRow.ts';

export const botSchedules = ({ state, store }: StateContext<'botHarnesses' | 'botJourneys' | 'bots'>): BotSchedules => {
  const { snapshot } = store;
  const changed = () => store.changed({ show: [], save: { botSchedules: 'all' } });
  return {
    listBotSchedules: (botId) =>
      snapshot.botSchedules.filter((schedule) => botId === undefined || schedule.botId === botId),

    getBotSchedule: (scheduleId) => snapshot.botSchedules.find(({ id }) => id === scheduleId) ?? null,

    upsertBotSchedule(schedule) {
      putRow(snapshot.botSchedules, schedule);
      changed();
      return schedule;
    },

    removeBotSchedule(scheduleId) {
      const schedule = state.bots.getBotSchedule(scheduleId);
      if (!schedule) return null;
      keepOptOuts(state, schedule);
      forgetLearnt(state, scheduleId);
      snapshot.botSchedules = snapshot.botSchedules.filter((other) => other !== schedule);
      changed();
      const conversation = state.bots.getBotConversation(schedule.conversationId ?? '');
      if (conversation) conversation.hadSchedule = true;
      store.changed({ show: ['botConversations'], save: { botConversations: 'all' } });
      return schedule;
    },
  };
};

/** In a row of the bot's own: they hold for all that it does. */
const keepOptOuts = (
  { botJourneys }: StateContext<'botJourneys'>['state'],
  { id, botId }: Pick<BotSchedule, 'botId' | 'id'>,
): void => {
  const heard = botJourneys.getBotJourney(id)?.suppressed ?? [];
  if (heard.length === 0) return;
  const row = botJourneys.getBotJourney(botId) ?? emptyBotJourney(botId, botId, Date.now());
  botJourneys.putBotJourney({ ...row, suppressed: [...new Set([...row.suppressed, ...heard])] });
};

/** Deletes the facts and the journey that a schedule's runs have gathered, at once. */
export const forgetLearnt = (
  { botHarnesses, botJourneys }: StateContext<'botHarnesses' | 'botJourneys'>['state'],
  scheduleId: string,
): void => {
  botHarnesses.deleteBotHarness(scheduleId);
  botJourneys.deleteBotJourney(scheduleId);
};
