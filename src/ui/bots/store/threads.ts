/** Finding a bot's conversation, loading its messages, and writing into it. */
import {
  type BotMessage,
  type BotMessageAttachment,
  mainConversation,
  scheduleConversationIds,
} from '@halvek/shared/domain/bot/conversation';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import { useApp } from '../../store/app.ts';
import {
  arm,
  EMPTY_TRAY,
  type FailedSend,
  openChat,
  setThread,
  threadOf,
  upsertMessages,
  useBots,
  useFailedSends,
} from './bots.ts';

const PAGE = 100;
const TAIL = 20;

const creating = new Map<string, Promise<string>>();

/** The bot's main conversation. Whoever asks while it is being made gets the same one. */
export const ensureConversation = async (botId: string): Promise<string> => {
  const ofSchedules = scheduleConversationIds(Object.values(useBots.getState().schedules));
  const known = mainConversation(useApp.getState().botConversations, botId, ofSchedules);
  if (known) return known.id;
  if (!creating.has(botId))
    creating.set(
      botId,
      create(botId).finally(() => creating.delete(botId)),
    );
  return creating.get(botId)!;
};

const create = async (botId: string) => {
  const { conversation } = await evu.bots.createConversation(botId);
  const { botConversations, patch } = useApp.getState();
  if (!botConversations.some(({ id }) => id === conversation.id)) {
    patch({ botConversations: [...botConversations, conversation] });
  }
  return conversation.id;
};

/** Stored rows win over pushed ones, but for an answer that is still growing here. */
const takeStored = (conversationId: string, stored: readonly BotMessage[]) => {
  const held = new Set(threadOf(conversationId).messages.map(({ id }) => id));
  const rows = stored.filter(({ id, status }) => status !== 'streaming' || !held.has(id));
  const ids = new Set(rows.map(({ id }) => id));
  const others = threadOf(conversationId).messages.filter(({ id }) => !ids.has(id));
  return [...rows, ...others].sort((a, b) => a.createdAt - b.createdAt);
};

/** Loads a thread that has never been loaded, or whose last load has failed. */
export const loadThread = async (conversationId: string): Promise<void> => {
  if (['loading', 'ready'].includes(threadOf(conversationId).status)) return;
  setThread(conversationId, { status: 'loading' });
  try {
    const { messages, hasMore } = await evu.bots.messages({ conversationId, limit: PAGE });
    setThread(conversationId, { messages: takeStored(conversationId, messages), hasMore, status: 'ready' });
  } catch {
    setThread(conversationId, { status: 'error' }); // the chat offers another try
  }
};

export const loadEarlier = async (conversationId: string): Promise<void> => {
  const {
    messages: [first],
    loadingEarlier,
  } = threadOf(conversationId);
  if (!first || loadingEarlier) return;
  setThread(conversationId, { loadingEarlier: true });
  const page = await evu.bots
    .messages({ conversationId, before: first.id, limit: PAGE })
    .finally(() => setThread(conversationId, { loadingEarlier: false }));
  const { messages } = threadOf(conversationId);
  if (messages.length === 0) return; // the conversation was cleared meanwhile
  const held = new Set(messages.map(({ id }) => id));
  const older = page.messages.filter(({ id }) => !held.has(id));
  setThread(conversationId, { messages: [...older, ...messages], hasMore: page.hasMore });
};

/** After a run, the stored messages take the place of what was pushed. */
export const refreshThreadTail = async (conversationId: string): Promise<void> => {
  if (threadOf(conversationId).status !== 'ready') return;
  const page = await evu.bots.messages({ conversationId, limit: TAIL }).catch(() => null); // the pushed ones stay
  if (page)
    upsertMessages(
      conversationId,
      page.messages.filter(({ status }) => status !== 'streaming'),
    );
};

export const openBotChat = async (botId: string): Promise<void> => {
  openChat(botId);
  // The chat itself says when the conversation cannot be made.
  await ensureConversation(botId).then(loadThread, () => {});
};

/** For the lists of bots: who picks one writes to it next, as in any messenger. */
export const pickBot = (botId: string): Promise<void> => {
  arm(botId);
  return openBotChat(botId);
};

export const openScheduleChat = (botId: string, conversationId: string): Promise<void> => {
  openChat(botId, conversationId);
  return loadThread(conversationId);
};

export const followScheduleRun = async ({ id, botId, conversationId }: BotSchedule, runId: string): Promise<void> => {
  if (!conversationId) return;
  useBots.setState({ follow: { botId, conversationId, runId, scheduleId: id } });
  await loadThread(conversationId);
};

export const liveScheduleRuns = (
  schedules: readonly BotSchedule[],
  activeRuns: Readonly<Record<string, string>>,
  botId?: string,
): { schedule: BotSchedule; runId: string }[] =>
  schedules.flatMap((schedule) => {
    const runId = schedule.conversationId && activeRuns[schedule.conversationId];
    return runId && (botId === undefined || schedule.botId === botId) ? [{ schedule, runId }] : [];
  });

/** The message comes back as a push. One that is refused stays on the screen, to be sent again. */
export const send = async (conversationId: string, text: string, attachments: BotMessageAttachment[] = []) => {
  try {
    await evu.bots.send(
      conversationId,
      text,
      attachments.map(({ id }) => id),
    );
  } catch {
    const failed = { id: crypto.randomUUID(), conversationId, text, attachments };
    useFailedSends.setState(({ [conversationId]: others = [] }) => ({ [conversationId]: [...others, failed] }));
  }
};

const dropUnsent = ({ id, conversationId }: FailedSend) =>
  useFailedSends.setState(({ [conversationId]: all = [] }) => ({
    [conversationId]: all.filter((other) => other.id !== id),
  }));

export const sendAgain = (failed: FailedSend): Promise<void> => {
  dropUnsent(failed);
  return send(failed.conversationId, failed.text, failed.attachments);
};

export const discardUnsent = (failed: FailedSend): void => {
  dropUnsent(failed);
  for (const attachment of failed.attachments ?? []) discardUpload(failed.conversationId, attachment);
};

/** What the main process keeps all the same is shown at the next start. */
export const discardUpload = (conversationId: string, { id }: BotMessageAttachment): void =>
  void evu.bots.attachmentDiscard(conversationId, id).catch(() => {});

/** The screen changes when the run's end is pushed. */
export const stopRun = (runId: string): Promise<unknown> => evu.bots.cancel(runId);

export const clearConversation = async (conversationId: string): Promise<void> => {
  await evu.bots.clearConversation(conversationId);
  setThread(conversationId, { messages: [], hasMore: false, status: 'ready' });
  useFailedSends.setState({ [conversationId]: undefined }); // their files are gone
  useBots.setState(({ liveDelegations, trays }) => ({
    trays: { ...trays, [conversationId]: EMPTY_TRAY }, // and these
    liveDelegations: Object.fromEntries(
      Object.entries(liveDelegations).filter(([, row]) => row.conversationId !== conversationId),
    ),
  }));
};
