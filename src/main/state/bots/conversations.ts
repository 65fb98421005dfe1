import { randomUUID } from 'node:crypto';
import { BotConversation } from '@halvek/shared/domain/bot/conversation';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import type { StateContext } from '../core/context.ts';
import { BotError } from '../core/errors.ts';
import { dropDelegations } from './delegations.ts';
import type { BotConversations } from './index.ts';
import { botConversationTitleFrom } from './title.ts';

/** Messages are written before their header changes: a load counts them again, should the header be lost. */
export const botConversations = ({ state, store, now }: StateContext<'botMessages' | 'bots'>): BotConversations => {
  const { snapshot } = store;

  const requireConversation = (conversationId: string): BotConversation => {
    const conversation = state.bots.getBotConversation(conversationId);
    if (!conversation) throw new BotError(BOT_ERROR_CODES.NOT_FOUND, `conversation ${conversationId} not found`);
    return conversation;
  };

  return {
    listBotConversations: (botId) =>
      snapshot.botConversations.filter((conversation) => botId === undefined || conversation.botId === botId),

    getBotConversation: (conversationId) => snapshot.botConversations.find(({ id }) => id === conversationId) ?? null,

    createBotConversation(botId, title) {
      state.bots.requireBot(botId);
      const at = now();
      const conversation = BotConversation.parse({ id: randomUUID(), botId, title, createdAt: at, updatedAt: at });
      snapshot.botConversations = [conversation, ...snapshot.botConversations];
      store.changed({ show: ['botConversations'], save: { botConversations: 'all' } });
      return conversation;
    },

    deleteBotConversation(conversationId) {
      const conversation = requireConversation(conversationId);
      const messages = state.botMessages.deleteBotMessages(conversationId);
      snapshot.botConversations = snapshot.botConversations.filter((other) => other !== conversation);
      const ledgerChanged = dropDelegations(snapshot, new Set([conversationId]));
      store.changed({
        show: ledgerChanged ? ['botConversations', 'botDelegations'] : ['botConversations'],
        save: { botConversations: 'all', botDelegations: 'all' },
      });
      return { conversationId, messages };
    },

    clearBotConversation(conversationId) {
      const conversation = requireConversation(conversationId);
      const messages = state.botMessages.deleteBotMessages(conversationId);
      Object.assign(conversation, { messageCount: 0, lastMessageAt: null, updatedAt: now(), draftAttachments: [] });
      // Links to it stay: it still exists.
      snapshot.botDelegations = snapshot.botDelegations.filter((row) => row.conversationId !== conversationId);
      store.changed({
        show: ['botConversations', 'botDelegations'],
        save: { botConversations: 'all', botDelegations: 'all' },
      });
      return { conversation, messages };
    },

    setDraftAttachments(conversationId, draftAttachments) {
      Object.assign(requireConversation(conversationId), { draftAttachments });
      store.changed({ show: ['botConversations'], save: { botConversations: 'all' } });
    },

    listBotMessages: (query) => state.botMessages.listBotMessages(query),

    appendBotMessage(message) {
      const conversation = requireConversation(message.conversationId);
      state.botMessages.appendBotMessage(message);
      conversation.messageCount += 1;
      conversation.lastMessageAt = message.createdAt;
      conversation.updatedAt = message.createdAt;
      const isSent = (id: string) => message.attachments?.some((sent) => sent.id === id) ?? false;
      conversation.draftAttachments = conversation.draftAttachments.filter(({ id }) => !isSent(id));
      if (!conversation.title && message.role === 'user') conversation.title = botConversationTitleFrom(message.text);
      store.changed({ show: ['botConversations'], save: { botConversations: 'all' } });
      return message;
    },

    updateBotMessage(message) {
      state.botMessages.updateBotMessage(message);
      return message;
    },
  };
};
