/** What the chat and the panels beside it read of one conversation. */
import {
  type BotConversation,
  mainConversation,
  scheduleConversationIds,
} from '@halvek/shared/domain/bot/conversation';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { useMemo } from 'react';
import { useApp } from '../../store/app.ts';
import { buildThread, type ThreadItem } from '../chat/thread.ts';
import { delegationsOf, mergeDelegations } from '../delegation/hops.ts';
import { EMPTY_THREAD, type Thread, useBots } from './bots.ts';

/** The one that was asked for, else the bot's main one; undefined while it is still being made. */
export const useShownConversation = (botId: string): BotConversation | undefined => {
  const conversations = useApp((state) => state.botConversations);
  const schedules = useBots((state) => state.schedules);
  const asked = useBots((state) => state.chatConversationId);
  return (
    conversations.find((header) => header.id === asked && header.botId === botId) ??
    mainConversation(conversations, botId, scheduleConversationIds(Object.values(schedules)))
  );
};

export const useDelegations = (conversationId: string | undefined): BotDelegation[] => {
  const persisted = useApp((state) => state.botDelegations);
  const live = useBots((state) => state.liveDelegations);
  return useMemo(
    () => delegationsOf(conversationId, mergeDelegations(persisted, live)),
    [conversationId, persisted, live],
  );
};

/** With "" for a conversation that does not exist yet, it is empty. */
export const useThread = (
  conversationId: string,
): Thread & { items: ThreadItem[]; activeRunId: string | undefined } => {
  const thread = useBots((state) => state.threads[conversationId] ?? EMPTY_THREAD);
  const activeRunId = useBots((state) => state.activeRuns[conversationId]);
  const searches = useBots((state) => state.searches);
  const offsets = useBots((state) => state.textOffsets);
  const requests = useApp((state) => state.webLoginRequests);
  const delegations = useDelegations(conversationId);
  const { messages } = thread;
  const items = useMemo(() => {
    // A run begins with the message of its id. What stops a bot that helps with it stops the run, so it shows there too.
    const begun = new Set(messages.map(({ id }) => id));
    const loginRequests = requests.filter(
      (request) => request.conversationId === conversationId || begun.has(request.runId),
    );
    return buildThread({ messages, delegations, loginRequests, activeRunId, searches, offsets });
  }, [conversationId, messages, delegations, requests, activeRunId, searches, offsets]);
  return { ...thread, items, activeRunId };
};
