/** Bots that can be built and that answer, for the fake bridge. */
import { BotConversation } from '@halvek/shared/domain/bot/conversation';
import type { BotEvent } from '@halvek/shared/domain/bot/event';
import { defaultBotGuards } from '@halvek/shared/domain/bot/guards';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import type { Replies } from './fakeBridge.ts';
import { aBot, aMessage, SAMPLE_IMAGE_ID, sampleMessages } from './sampleBots.ts';

const ANSWER =
  'Here is what I would do:\n\n1. Take the **07:10**.\n2. Leave home at six.\n\n| Flight | Price |\n|---|---|\n| 07:10 | $148 |\n';

/** Two bots that go on working on the desktop. */
export const controlDesktop = (push: (event: BotEvent) => void): void => {
  const act = (botId: string, fields: Partial<Extract<BotEvent, { type: 'desktop.activity' }>>) =>
    push({
      type: 'desktop.activity',
      conversationId: `with-${botId}`,
      runId: `desktop-${botId}`,
      botId,
      action: 'click',
      target: '412,300',
      via: 'model',
      ok: true,
      ovix: null,
      at: Date.now(),
      ...fields,
    });
  setInterval(() => {
    act('atlas', { action: 'screenshot', target: 'window #2' });
    act('atlas', { ok: false });
    act('atlas', { action: 'step', target: 'control #7', via: 'ovix', ovix: 'confident' });
    act('post', { action: 'type', target: '12 chars' });
  }, 1000);
};

export const botReplies = (
  state: AppSnapshot,
  patch: (partial: Partial<AppSnapshot>) => void,
  push: (event: BotEvent) => void,
): Replies => {
  let messages = [...sampleMessages];
  const find = (botId: string) => state.bots.find(({ id }) => id === botId)!;

  const answer = async (conversationId: string, runId: string, text: string) => {
    const { botId } = state.botConversations.find(({ id }) => id === conversationId)!;
    const run = { conversationId, botId, runId, at: Date.now() };
    const question = aMessage(runId, { ...run, role: 'user', text, createdAt: run.at });
    const reply = aMessage(crypto.randomUUID(), { ...run, text: ANSWER, createdAt: run.at });
    push({ ...run, type: 'message.appended', message: question });
    push({ ...run, type: 'run.started' });
    push({ ...run, type: 'message.appended', message: { ...reply, text: '', status: 'streaming' } });
    for (const word of ANSWER.split(/(?<= )/)) {
      await new Promise((resolve) => setTimeout(resolve, 30));
      push({ ...run, type: 'message.delta', messageId: reply.id, text: word });
    }
    messages.push(question, reply);
    push({ ...run, type: 'message.updated', messageId: reply.id, status: 'complete' });
    push({ ...run, type: 'run.finished', status: 'complete' });
  };

  return {
    'bots:list': () => ({ bots: state.bots, guards: defaultBotGuards() }),
    'bots:activeRuns': { runs: [] },
    'bots:create': (input) => {
      const bot = aBot(input.name, { ...(input as object), id: crypto.randomUUID() });
      patch({ bots: [...state.bots, bot] });
      return { bot };
    },
    'bots:update': ({ botId, patch: fields }) => {
      patch({
        bots: state.bots.map((old) => (old.id === botId ? aBot(old.name, { ...old, ...(fields as object) }) : old)),
      });
      return { bot: find(botId) };
    },
    'bots:delete': ({ botId }) => {
      patch({ bots: state.bots.filter(({ id }) => id !== botId) });
      return { botId, conversations: 0, messages: 0, grants: 0 };
    },
    'bots:grantSet': { grant: null },
    'bots:grantRevoke': { revoked: true },
    'bots:conversationCreate': ({ botId }) => {
      const conversation = BotConversation.parse({
        id: crypto.randomUUID(),
        botId,
        createdAt: Date.now(),
        updatedAt: Date.now(),
      });
      patch({ botConversations: [conversation, ...state.botConversations] });
      return { conversation };
    },
    'bots:conversationClear': ({ conversationId }) => {
      messages = messages.filter((message) => message.conversationId !== conversationId);
      return { conversation: state.botConversations.find(({ id }) => id === conversationId)!, messages: 0 };
    },
    'bots:messages': ({ conversationId }) => ({
      messages: messages.filter((message) => message.conversationId === conversationId),
      hasMore: false,
    }),
    'bots:imageRead': ({ imageId }) =>
      imageId === SAMPLE_IMAGE_ID ? { mimeType: 'image/png', dataUrl: 'icon.png' } : null,
    'bots:attachmentUpload': ({ name, data }) => ({
      attachment: {
        id: crypto.randomUUID(),
        kind: 'file',
        name,
        mimeType: 'text/plain',
        bytes: Math.floor(data.length * 0.75),
      },
    }),
    'bots:attachmentDiscard': { discarded: true },
    'bots:send': ({ conversationId, text }) => {
      const runId = crypto.randomUUID();
      void answer(conversationId, runId, text);
      return { runId, messageId: runId };
    },
    'bots:approve': ({ delegationId, decision }) => {
      const status = decision === 'deny' ? 'rejected' : 'working';
      patch({
        botDelegations: state.botDelegations.map((old) => (old.id === delegationId ? { ...old, status } : old)),
      });
      return { delegation: state.botDelegations.find(({ id }) => id === delegationId)! };
    },
  };
};
