import { MAX_ASK_PEERS } from '@halvek/shared/domain/bot/bot';
import { BotMessage, mainConversation } from '@halvek/shared/domain/bot/conversation';
import { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { type BotEdgeMode, effectiveBotEdge } from '@halvek/shared/domain/bot/grant';
import { emptyBotHarness } from '@halvek/shared/domain/bot/harness';
import { emptyBotJourney } from '@halvek/shared/domain/bot/journey';
import type { BotSchedule } from '@halvek/shared/domain/bot/schedule';
import { expect, test, vi } from 'vitest';
import { testFileState } from '../testFileState.ts';
import { testState } from '../testing.ts';
import { botGuardsFromEnv } from './guards.ts';

const aMessage = (conversationId: string, fields: Partial<BotMessage> = {}) =>
  BotMessage.parse({
    id: crypto.randomUUID(),
    conversationId,
    botId: 'b',
    role: 'user',
    text: 'Hello',
    runId: 'run',
    createdAt: Date.now(),
    ...fields,
  });

const aDelegation = (fields: Partial<BotDelegation>) =>
  BotDelegation.parse({
    id: 'd',
    rootMessageId: 'run',
    conversationId: 'c',
    fromBotId: 'a',
    toBotId: 'b',
    hopNumber: 1,
    status: 'working',
    request: { objective: 'Look' },
    ttlMs: 1000,
    createdAt: 1,
    updatedAt: 1,
    ...fields,
  });

const aSchedule = (id: string, botId: string): BotSchedule => ({
  id,
  botId,
  name: 'Daily',
  briefing: 'Look again',
  every: { value: 1, unit: 'days' },
  enabled: true,
  conversationId: null,
  createdAt: 1,
  updatedAt: 1,
  lastRunAt: null,
  nextRunAt: 2,
  lastStatus: null,
  lastError: null,
  runCount: 0,
});

const notFound = (message: string) => expect.objectContaining({ code: 'bots/not-found', message });

test('the edge between two bots stands in one place and is saved, whichever way it changes', async () => {
  const { state, pushes, expectSaved } = testFileState();
  const { bots } = state;
  const peer = bots.createBot({ name: 'Peer' });
  const { id } = bots.createBot({ name: 'Bot', delegation: { askPeers: [peer.id] }, preAuthorize: [peer.id] });
  await expectSaved();

  const edge = () => {
    const bot = bots.requireBot(id);
    const grant = bots.botGrant(id, peer.id);
    expect(grant && bot.delegation.askPeers.includes(peer.id)).not.toBe(true);
    return effectiveBotEdge(bot, peer.id, grant);
  };
  expect(edge()).toBe('always');
  const { delegation } = bots.updateBot(id, { delegation: { ...peer.delegation, askPeers: [peer.id, 'other'] } });
  expect([edge(), delegation.askPeers]).toEqual(['always', ['other']]);
  for (const mode of ['ask', 'ask', 'deny', 'always', 'ask'] satisfies BotEdgeMode[]) {
    bots.setBotEdge(id, peer.id, mode);
    expect(edge()).toBe(mode);
    await expectSaved();
  }

  expect(bots.revokeBotGrant(id, peer.id)).toBe(true);
  await expectSaved();
  pushes.length = 0;
  expect(bots.revokeBotGrant(id, peer.id)).toBe(false);
  expect(pushes).toEqual([]);
  expect(() => bots.setBotEdge('gone', peer.id, 'ask')).toThrow(notFound('bot gone not found'));

  const askPeers = Array.from({ length: MAX_ASK_PEERS }, (_, n) => `peer${n}`);
  bots.updateBot(id, { delegation: { ...peer.delegation, otherPeers: 'always', askPeers } });
  bots.setBotEdge(id, peer.id, 'ask');
  expect(edge()).toBe('ask');
  await expectSaved();
});

test('a deleted bot takes with it all that is its own, and leaves others the record of what they asked', async () => {
  const { state, snapshot, pushed, expectSaved } = testFileState();
  const { bots, botMessages, botHarnesses, botJourneys } = state;
  const caller = bots.createBot({ name: 'Caller' });
  const { id } = bots.createBot({ name: 'Bot', preAuthorize: [caller.id] });
  bots.setBotEdge(caller.id, id, 'ask');
  const watched = bots.createBotConversation(caller.id);
  const own = [bots.createBotConversation(id), bots.createBotConversation(id)];
  for (const n of [0, 0, 0, 1, 1]) bots.appendBotMessage(aMessage(own[n]!.id));
  bots.upsertBotDelegation(
    aDelegation({ id: 'kept', conversationId: watched.id, calleeConversationId: own[0]!.id, toBotId: id }),
  );
  bots.upsertBotDelegation(aDelegation({ id: 'dropped', conversationId: own[1]!.id }));
  for (const schedule of [aSchedule('s1', id), aSchedule('s2', caller.id), aSchedule('s3', caller.id)]) {
    bots.upsertBotSchedule(schedule);
    botHarnesses.putBotHarness(emptyBotHarness(schedule.id, schedule.botId, 'now'));
    botJourneys.putBotJourney(emptyBotJourney(schedule.id, schedule.botId, 1));
  }
  await expectSaved();

  expect(bots.deleteBot(id)).toEqual({ botId: id, conversations: 2, messages: 5, grants: 1 });
  expect(snapshot).toMatchObject({
    bots: [{ id: caller.id, delegation: { askPeers: [] } }],
    botGrants: [],
    botConversations: [{ id: watched.id }],
    botDelegations: [{ id: 'kept', calleeConversationId: null }],
    botSchedules: [{ id: 's2' }, { id: 's3' }],
  });
  expect(pushed('state:patch').slice(-2).map(Object.keys)).toEqual([
    ['bots', 'botGrants'],
    ['botConversations', 'botDelegations'],
  ]);
  expect(botMessages.listBotMessages({ conversationId: own[0]!.id, limit: 9 }).messages).toEqual([]);
  await expectSaved();

  expect(bots.removeBotSchedule('s2')?.id).toBe('s2');
  expect(bots.removeBotSchedule('s2')).toBeNull();
  const learnt = ['s1', 's2', 's3'].map((schedule) => [
    botHarnesses.getBotHarness(schedule)?.scheduleId,
    botJourneys.getBotJourney(schedule)?.scheduleId,
  ]);
  expect(learnt).toEqual([
    [undefined, undefined],
    [undefined, undefined],
    ['s3', 's3'],
  ]);
  await expectSaved();
  expect(() => bots.deleteBot(id)).toThrow(notFound(`bot ${id} not found`));
});

test('a conversation is named after its first question, counts its messages and can be emptied', async () => {
  const { state, snapshot, pushes, expectSaved } = testFileState();
  const { bots } = state;
  const { id: botId } = bots.createBot({ name: 'Bot' });
  const { id } = bots.createBotConversation(botId);
  const other = bots.createBotConversation(botId, 'Other');
  expect(bots.listBotConversations(botId).map((conversation) => conversation.id)).toEqual([other.id, id]);

  vi.setSystemTime(0);
  bots.appendBotMessage(aMessage(id, { role: 'bot', text: 'Welcome' }));
  expect(bots.getBotConversation(id)?.title).toBe('');
  const question = bots.appendBotMessage(aMessage(id, { text: ' one two\n three 4 5 6 7 8 9', createdAt: 500 }));
  bots.appendBotMessage(aMessage(id, { text: 'Another', createdAt: 600 }));
  expect(bots.getBotConversation(id)).toMatchObject({
    title: 'one two three 4 5 6 7 8',
    messageCount: 3,
    lastMessageAt: 600,
    updatedAt: 600,
  });
  bots.updateBotMessage({ ...question, text: 'Changed' });
  expect(bots.listBotMessages({ conversationId: id, limit: 2 })).toMatchObject({
    messages: [{ text: 'Changed' }, { text: 'Another' }],
    hasMore: true,
  });
  await expectSaved();

  bots.upsertBotDelegation(aDelegation({ id: 'asked here', conversationId: id }));
  bots.upsertBotDelegation(aDelegation({ id: 'answered here', conversationId: other.id, calleeConversationId: id }));
  expect(bots.clearBotConversation(id)).toMatchObject({
    conversation: { id, title: 'one two three 4 5 6 7 8', messageCount: 0, lastMessageAt: null },
    messages: 3,
  });
  expect(snapshot.botDelegations).toMatchObject([{ id: 'answered here', calleeConversationId: id }]);
  await expectSaved();
  expect(bots.deleteBotConversation(id)).toEqual({ conversationId: id, messages: 0 });
  expect(snapshot.botDelegations).toMatchObject([{ calleeConversationId: null }]);
  await expectSaved();

  state.botMessages.appendBotMessage = () => {
    throw new Error('disk full');
  };
  pushes.length = 0;
  expect(() => bots.appendBotMessage(aMessage(other.id))).toThrow('disk full');
  expect(() => bots.appendBotMessage(aMessage(id))).toThrow(notFound(`conversation ${id} not found`));
  expect([bots.getBotConversation(other.id)?.messageCount, pushes]).toEqual([0, []]);
});

test('a patch replaces the given parts of a bot, and one that does not fit changes nothing', () => {
  const { state, snapshot, pushes } = testState();
  const bot = state.bots.createBot({ name: 'Bot', persona: 'Kind', tools: { web: true }, model: 'opus' });
  const changed = state.bots.updateBot(bot.id, { model: null, tools: { ...bot.tools, web: false }, label: undefined });
  expect(changed).toEqual({ ...bot, model: null, tools: { ...bot.tools, web: false }, updatedAt: changed.updatedAt });
  pushes.length = 0;
  expect(() => state.bots.updateBot(bot.id, { name: '' })).toThrow('Too small');
  expect(() => state.bots.createBot({ name: '' })).toThrow('Too small');
  expect([snapshot.bots, pushes]).toEqual([[changed], []]);
});

test.each([
  [undefined, 1_200_000, 1_800_000],
  ['soon', 1_200_000, 1_800_000],
  ['99', 1_200_000, 1_800_000],
  ['150.6', 151, 1_800_000],
  ['2400000', 2_400_000, 2_400_000],
])('a silence of %s ms set from outside', (value, ttlMs, maxTtlMs) => {
  expect(botGuardsFromEnv({ EVU_BOTS_INACTIVITY_MS: value })).toMatchObject({ ttlMs, maxTtlMs });
});

test("the thread of a deleted schedule does not take the place of the person's own", () => {
  const { bots } = testState().state;
  const { id } = bots.createBot({ name: 'Ada' });
  const [own, daily] = ['', 'Daily'].map((title) => bots.createBotConversation(id, title));
  const main = () => mainConversation(bots.listBotConversations(id), id, new Set())?.id;
  bots.upsertBotSchedule({ ...aSchedule('s', id), conversationId: daily!.id });
  bots.removeBotSchedule('s');
  bots.appendBotMessage(aMessage(daily!.id, { createdAt: Date.now() + 1 })); // the end of a last run
  expect(main()).toBe(own!.id);
  bots.deleteBotConversation(own!.id);
  expect(main()).toBe(daily!.id); // it can still be read
});
