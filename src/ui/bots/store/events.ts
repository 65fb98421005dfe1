/** What each event of the bots changes in the store. */
import type { BotMessage } from '@halvek/shared/domain/bot/conversation';
import type { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import type { BotActiveRun } from '@halvek/shared/domain/bot/schedule';
import { useApp } from '../../store/app.ts';
import { removeSchedule, threadOf, upsertMessages, upsertSchedule, useBots, without } from './bots.ts';

const { getState: get, setState: set } = useBots;
const FINISHED_KEPT = 512;

const messageOf = (conversationId: string, messageId: string) =>
  threadOf(conversationId).messages.findLast(({ id }) => id === messageId);

export const applyEvent = (event: BotEvent): void => {
  switch (event.type) {
    case 'run.started': {
      const { conversationId, runId } = event;
      return set(({ activeRuns, runStarts, follow }) => ({
        activeRuns: { ...activeRuns, [conversationId]: runId },
        runStarts: { ...runStarts, [runId]: event.at },
        follow: follow?.conversationId === conversationId ? { ...follow, runId } : follow,
      }));
    }
    case 'run.activity': {
      const { runId, tool, retryAfterSec, isQueued, at } = event;
      const next =
        retryAfterSec === undefined
          ? { tool, isQueued }
          : { tool, retryAt: retryAfterSec && at + retryAfterSec * 1000 };
      return set(({ activity }) => ({ activity: { ...activity, [runId]: next } }));
    }
    case 'run.finished': {
      const { conversationId, runId } = event;
      settleText(conversationId);
      return set(({ activeRuns, runStarts, activity, finishedRuns }) => ({
        finishedRuns: [...finishedRuns, runId].slice(-FINISHED_KEPT),
        activeRuns: activeRuns[conversationId] === runId ? without(activeRuns, conversationId) : activeRuns,
        runStarts: without(runStarts, runId),
        activity: without(activity, runId),
      }));
    }
    case 'message.appended':
      settleText(event.conversationId);
      return upsertMessages(event.conversationId, [event.message]);
    case 'message.delta':
      return appendText(event);
    case 'message.updated': {
      settleText(event.conversationId);
      const message = messageOf(event.conversationId, event.messageId);
      if (!message) return;
      return upsertMessages(event.conversationId, [
        {
          ...message,
          status: event.status,
          usage: event.usage ?? message.usage,
          errorCode: event.errorCode ?? message.errorCode,
          ...(event.errorMessage && { errorMessage: event.errorMessage }),
          images: event.images ?? message.images,
          cards: event.cards ?? message.cards,
          retryAfterSec: event.retryAfterSec ?? null,
          ...(event.retryAfterSec && { createdAt: event.at }), // the countdown begins now, not with the turn
        },
      ]);
    }
    case 'directory.searched': {
      const { runId, botId, query, matches = [], declined = [], at } = event;
      return set(({ searches }) => ({
        searches: {
          ...searches,
          [runId]: [...(searches[runId] ?? []), { runId, botId, query, matches, declined, at }],
        },
      }));
    }
    case 'delegation.started':
    case 'delegation.updated':
    case 'delegation.finished':
      return applyDelegation(event.conversationId, event.delegation);
    case 'delegation.progress':
      return set(({ progress }) => ({
        progress: { ...progress, [event.delegationId]: { line: event.line, at: event.at } },
      }));
    case 'bot.presence': {
      const record = { presence: event.presence, servingBotId: event.servingBotId ?? null };
      return set(({ presence }) => ({ presence: { ...presence, [event.botId]: record } }));
    }
    case 'schedule.updated':
      return upsertSchedule(event.schedule);
    case 'schedule.deleted':
      return removeSchedule(event.scheduleId);
  }
};

/**
 * The first words go into the thread, whose shape they change. All later ones wait beside it: building a thread of 2,000
 * messages anew for each would take longer than the answer does.
 */
const appendText = ({ conversationId, messageId, text, at }: Extract<BotEvent, { type: 'message.delta' }>) => {
  const { activeRuns, activity, streamed } = get();
  const runId = activeRuns[conversationId];
  if (runId && runId in activity) set({ activity: without(activity, runId) }); // it is writing again
  if (messageId in streamed) return set({ streamed: { ...streamed, [messageId]: streamed[messageId] + text } });

  const message = messageOf(conversationId, messageId) ?? lateBubble(conversationId, messageId, runId, at);
  if (!message) return;
  upsertMessages(conversationId, [{ ...message, text: message.text + text }]);
  if (text.trim()) set({ streamed: { ...streamed, [messageId]: '' } });
};

/** Moves what waits beside the thread into its messages. */
const settleText = (conversationId: string) => {
  const { streamed } = get();
  for (const message of threadOf(conversationId).messages.filter(({ id }) => id in streamed)) {
    set({ streamed: without(get().streamed, message.id) });
    if (message.status !== 'streaming') continue; // the stored one has come, and is whole
    upsertMessages(conversationId, [{ ...message, text: message.text + streamed[message.id] }]);
  }
};

/** For an answer that began before this page was loaded. */
const lateBubble = (conversationId: string, id: string, runId: string | undefined, at: number): BotMessage | null => {
  const conversation = useApp.getState().botConversations.find((header) => header.id === conversationId);
  if (!conversation || !runId) return null;
  return {
    id,
    conversationId,
    botId: conversation.botId,
    role: 'bot',
    text: '',
    status: 'streaming',
    runId,
    createdAt: at,
    images: [],
    delegationIds: [],
    inboundDelegationId: null,
    usage: null,
    errorCode: null,
    retryAfterSec: null,
  };
};

const applyDelegation = (conversationId: string, delegation: BotDelegation) => {
  settleText(conversationId);
  const { liveDelegations, textOffsets } = get();
  const { id, rootMessageId } = delegation;
  const last = threadOf(conversationId).messages.findLast(
    ({ role, runId }) => role === 'bot' && runId === rootMessageId,
  );
  set({ liveDelegations: { ...liveDelegations, [id]: delegation } });
  if (!(id in textOffsets) && last?.status === 'streaming') {
    set({ textOffsets: { ...textOffsets, [id]: { messageId: last.id, offset: last.text.length } } });
  }
};

/** Runs that began before this page was loaded. What was pushed meanwhile is newer. */
export const hydrateActiveRuns = (runs: readonly BotActiveRun[]): void => {
  for (const { runId, conversationId, startedAt } of runs) {
    const { finishedRuns, activeRuns, runStarts } = get();
    if (finishedRuns.includes(runId) || conversationId in activeRuns) continue;
    set({ activeRuns: { ...activeRuns, [conversationId]: runId }, runStarts: { ...runStarts, [runId]: startedAt } });
  }
};
