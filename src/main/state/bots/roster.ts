import { randomUUID } from 'node:crypto';
import { Bot } from '@halvek/shared/domain/bot/bot';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { definedOnly } from '@halvek/shared/values';
import type { StateContext } from '../core/context.ts';
import { BotError } from '../core/errors.ts';
import { dropDelegations } from './delegations.ts';
import { withoutAskPeers } from './edges.ts';
import type { BotRoster } from './index.ts';
import { forgetLearnt } from './schedules.ts';

type Uses = 'botHarnesses' | 'botJourneys' | 'botMessages' | 'bots';

export const botRoster = ({ state, store, now }: StateContext<Uses>): BotRoster => {
  const { snapshot } = store;

  return {
    listBots: () => [...snapshot.bots],

    getBot: (botId) => snapshot.bots.find(({ id }) => id === botId) ?? null,

    requireBot(botId) {
      const bot = state.bots.getBot(botId);
      if (!bot) throw new BotError(BOT_ERROR_CODES.NOT_FOUND, `bot ${botId} not found`);
      return bot;
    },

    createBot({ preAuthorize = [], ...input }) {
      const at = now();
      const avatar = input.avatar ?? { glyph: 'bot', accent: 'var(--accent)' };
      const bot = Bot.parse({ ...input, avatar, id: randomUUID(), createdAt: at, updatedAt: at });
      snapshot.bots = [...snapshot.bots, bot];
      for (const peerId of preAuthorize) state.bots.upsertBotGrant(bot.id, peerId, 'always');
      state.bots.pushBots();
      // The grants may have replaced the record.
      return state.bots.requireBot(bot.id);
    },

    updateBot(botId, patch) {
      const old = state.bots.requireBot(botId);
      const patched = Bot.parse({ ...old, ...definedOnly(patch), updatedAt: now() });
      // The editor sends the list that it was opened with; an answer given since then holds.
      const answered = snapshot.botGrants.filter(({ fromBotId }) => fromBotId === botId).map(({ toBotId }) => toBotId);
      const bot = withoutAskPeers(patched, answered);
      snapshot.bots = snapshot.bots.map((other) => (other === old ? bot : other));
      state.bots.pushBots();
      return bot;
    },

    deleteBot(botId) {
      state.bots.requireBot(botId);
      const conversations = new Set(state.bots.listBotConversations(botId).map(({ id }) => id));
      const schedules = state.bots.listBotSchedules(botId);

      // Rows of the file first: when it refuses, the bot still stands here and can be deleted again.
      let messages = 0;
      for (const id of conversations) messages += state.botMessages.deleteBotMessages(id);
      for (const id of [botId, ...schedules.map((schedule) => schedule.id)]) forgetLearnt(state, id);

      const grants = snapshot.botGrants.filter((grant) => grant.fromBotId !== botId && grant.toBotId !== botId);
      const removedGrants = snapshot.botGrants.length - grants.length;
      snapshot.botGrants = grants;
      snapshot.bots = snapshot.bots.filter(({ id }) => id !== botId).map((bot) => withoutAskPeers(bot, [botId]));
      snapshot.botSchedules = snapshot.botSchedules.filter((schedule) => schedule.botId !== botId);
      snapshot.botConversations = snapshot.botConversations.filter(({ id }) => !conversations.has(id));
      const ledgerChanged = dropDelegations(snapshot, conversations);

      state.bots.pushBots();
      store.changed({
        show: ledgerChanged ? ['botConversations', 'botDelegations'] : ['botConversations'],
        save: { botConversations: 'all', botDelegations: 'all' },
      });
      if (schedules.length > 0) store.changed({ show: [], save: { botSchedules: 'all' } });
      return { botId, conversations: conversations.size, messages, grants: removedGrants };
    },
  };
};
