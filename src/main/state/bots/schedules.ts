import { BOT_OPT_OUTS_ID, emptyBotJourney } from '@halvek/shared/domain/bot/journey';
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

/**
 * Deletes the facts and the journey that a schedule's runs have gathered, at once. Who has asked not to be contacted is
 * kept, for all other bots.
 */
export const forgetLearnt = (
  { botHarnesses, botJourneys }: StateContext<'botHarnesses' | 'botJourneys'>['state'],
  scheduleId: string,
): void => {
  const heard = botJourneys.getBotJourney(scheduleId)?.suppressed ?? [];
  if (heard.length > 0) {
    const row = botJourneys.getBotJourney(BOT_OPT_OUTS_ID) ?? emptyBotJourney(BOT_OPT_OUTS_ID, '', Date.now());
    botJourneys.putBotJourney({ ...row, suppressed: [...new Set([...row.suppressed, ...heard])] });
  }
  botHarnesses.deleteBotHarness(scheduleId);
  botJourneys.deleteBotJourney(scheduleId);
};
