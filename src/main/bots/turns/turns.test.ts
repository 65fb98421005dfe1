import { expect, test, vi } from 'vitest';
import type { TurnHook } from '../contract.ts';
import { aPane } from '../../state/testing.ts';
import { testBots } from '../testing.ts';

test('a message is answered in one stream, stored once, and the thread takes no other meanwhile', async () => {
  const { hire, events, service } = testBots();
  const ada = hire('Ada');
  const turn = await ada.begin(' Hello ');
  expect(() => ada.send('Again')).toThrow('Ada is still answering the previous message.');
  expect(service.activeRuns()).toMatchObject([{ runId: turn.runId, trigger: 'chat' }]);
  turn.tell({ kind: 'delta', text: 'Hi.' }, { kind: 'tool', name: 'ToolSearch', input: {} });
  turn.tell({ kind: 'tool', name: 'Read <it>', input: {} }, { kind: 'delta', text: 'x'.repeat(100_000) });
  turn.end('ignored', 0.25);

  expect(await service.runEnding(turn.runId)).toMatchObject({ status: 'complete', toolUses: 1 });
  expect(await service.runEnding(turn.runId)).toMatchObject({ errorCode: 'bots/not-found' });
  expect(
    events()
      .map(({ type }) => type)
      .join(' '),
  ).toBe(
    'message.appended run.started bot.presence message.appended message.delta run.activity run.activity message.delta message.updated run.finished bot.presence',
  );
  const [question, answer] = ada.messages();
  expect(question).toMatchObject({ id: turn.runId, text: 'Hello' });
  expect(answer).toMatchObject({ text: `Hi.\n\n${'x'.repeat(99_994)}…`, usage: { costLabel: '≈ $0.25' } });
  expect(events()[3]).toMatchObject({ message: { id: answer!.id, status: 'streaming' } });
});

test('cards that a bot picked for the person come with its answer, and once only', async () => {
  const { hire, events, service, state } = testBots();
  const ada = hire('Ada');
  const cards = [
    { id: '1', title: 'Loft', subtitle: '', price: '', rating: '', details: [], images: [], linkUrl: null },
  ];
  const turn = await ada.begin('Find a flat');
  state.web.putWebAnswerCards(ada.id, turn.runId, cards);
  turn.end('Take this one.');
  await service.runEnding(turn.runId);
  expect(ada.messages().at(-1)).toMatchObject({ text: 'Take this one.', cards });
  expect(events().findLast(({ type }) => type === 'message.updated')).toMatchObject({ cards });

  const next = await ada.begin('Thanks');
  next.end();
  await service.runEnding(next.runId);
  expect(ada.messages().at(-1)).toMatchObject({ cards: [] });
});

test('a page that comes in mid-answer is told what it has missed', async () => {
  const { hire, events, service } = testBots();
  const turn = await hire('Ada').begin();
  turn.tell({ kind: 'delta', text: 'Half' });
  service.showCurrent();
  expect(events().slice(-2)).toMatchObject([
    { type: 'message.appended', message: { text: 'Half', status: 'streaming' } },
    { type: 'bot.presence', presence: 'working' },
  ]);
  turn.end();
  await service.runEnding(turn.runId);
  service.showCurrent();
  expect(events().at(-2)?.type).not.toBe('message.appended');
});

test.each([
  ['429, retry after 121', null],
  ['overloaded', null],
  ['429, retry after 60', 60],
])('after "%s" the countdown is %s, and Stop ends it', async (failure, retryAfterSec) => {
  const { hire, service } = testBots();
  const ada = hire('Ada');
  const { runId, tell } = await ada.begin();
  tell({ kind: 'result', failure });
  await expect.poll(() => ada.messages()[1]).toMatchObject({ errorCode: 'bots/rate-limited', retryAfterSec });
  await expect.poll(() => ada.presence()?.presence).toBe(retryAfterSec ? 'working' : 'error');
  expect(service.cancel(runId).canceled).toBe(retryAfterSec !== null);
  expect((await service.runEnding(runId)).status).toBe(retryAfterSec ? 'canceled' : 'error');
  expect(ada.presence()?.presence).toBe(retryAfterSec ? 'idle' : 'error');
});

test('while a CLI itself asks a busy provider again, the thread says so', async () => {
  const { hire, events } = testBots();
  const { tell } = await hire('Ada').begin();
  tell({ kind: 'retry', afterSec: 4 });
  expect(events().at(-1)).toMatchObject({ type: 'run.activity', retryAfterSec: 4 });
  tell({ kind: 'noise', text: 'Attempt 1 failed with status 429. Retrying with backoff...' });
  expect(events().at(-1)).toMatchObject({ type: 'run.activity', retryAfterSec: null });
});

test('a run that waits until its bot has answered another one says so', async () => {
  const { hire, events, service, state } = testBots();
  const [ada, bob] = [hire('Ada'), hire('Bob')];
  await ada.begin();
  await ada.ask(bob);
  const task = await bob.nextTurn();
  const { id: conversationId } = state.bots.createBotConversation(bob.id);
  const { runId } = service.send({ conversationId, text: 'Report', trigger: 'schedule' });
  const shown = () => events().findLast((event) => event.type === 'run.activity' && event.runId === runId);
  await expect.poll(shown).toMatchObject({ isQueued: true });
  task.end();
  await bob.nextTurn();
  expect(shown()).not.toHaveProperty('isQueued');
});

test('a rate limit is tried again once', async () => {
  const { hire, service } = testBots();
  const ada = hire('Ada');
  const runId = ada.send('Hello');
  for (let tries = 0; tries < 2; tries++)
    (await ada.nextTurn()).tell({ kind: 'result', failure: '429 retry-after: 0' });
  expect(await service.runEnding(runId)).toMatchObject({ status: 'error', errorMessage: '429 retry-after: 0' });
  expect(ada.messages().map(({ retryAfterSec }) => retryAfterSec)).toEqual([null, 0, null]);
});

test.each([
  ['has done nothing yet', [], 0],
  ['may have sent something', [{ kind: 'tool', name: 'web_page_act', input: {} }], null],
] as const)(
  'after a rate limit, a scheduled turn that %s is tried again after %j',
  async (_what, steps, retryAfterSec) => {
    const { hire, service } = testBots();
    const ada = hire('Ada');
    const { runId } = service.send({ conversationId: ada.conversationId, text: 'Send it', trigger: 'schedule' });
    (await ada.nextTurn()).tell(...steps, { kind: 'result', failure: '429 retry-after: 0' });
    if (retryAfterSec !== null) (await ada.nextTurn()).end();
    expect(await service.runEnding(runId)).toMatchObject({ status: retryAfterSec === null ? 'error' : 'complete' });
    expect(ada.messages()[1]).toMatchObject({ errorCode: 'bots/rate-limited', retryAfterSec });
  },
);

test('after a rate limit, an answer that has used tools goes on, and never begins anew', async () => {
  const { hire, service } = testBots();
  const ada = hire('Ada');
  const cutOff = async () => {
    const { runId, tell } = await ada.begin('Order it');
    tell({ kind: 'tool', name: 'web_page_act', input: {} }, { kind: 'result', failure: '429 retry-after: 0' });
    return runId;
  };
  const known = await cutOff();
  const again = await ada.nextTurn();
  expect(again.text).toMatch(/never do it again.*\n\nOrder it$/s);
  again.end();
  expect(await service.runEnding(known)).toMatchObject({ status: 'complete' });

  const forgotten = await cutOff();
  ada.sessions()[0]!.cli.stop();
  expect((await service.runEnding(forgotten)).errorMessage).toContain('Check what is done');
  expect(ada.hasTurn()).toBe(false);
});

test('a scheduled turn has the blocks of the hooks, no history, and a CLI of its own', async () => {
  const hook = (block: string | null) => ({ beginTurn: () => block, endTurn: vi.fn<TurnHook['endTurn']>() });
  const hooks = [hook('[notes]'), hook(null), hook('[journey]')];
  const { hire, service } = testBots({ turnHooks: () => hooks });
  const ada = hire('Ada');
  const chat = await ada.begin();
  chat.end();
  await service.runEnding(chat.runId);

  const { runId } = service.send({ conversationId: ada.conversationId, text: 'Report', trigger: 'schedule' });
  const turn = await ada.nextTurn();
  expect(turn.text).toBe('Report\n\n[notes]\n\n[journey]');
  turn.end('All well');
  await service.runEnding(runId);
  expect(hooks[1]!.endTurn).toHaveBeenLastCalledWith(runId, { status: 'ok', text: 'All well' });
  expect(ada.sessions().map(({ cli }) => cli.isAlive)).toEqual([true, false]);
});

test('a hint of a skill is appended, but not waited for', async () => {
  const skillHint = async (_bot: unknown, text: string) =>
    text === 'Slow' ? new Promise<string>(() => {}) : '\n\nHint';
  const { hire } = testBots({ skillHint, skillHintWaitMs: () => 20 });
  const tools = { skills: ['post'] };
  expect((await hire('Ada', { tools }).begin('Quick')).text).toBe('Quick\n\nHint');
  expect((await hire('Bob', { tools }).begin('Slow')).text).toBe('Slow');
});

test('an answer that cannot be stored still ends its run', async () => {
  const { hire, service, state, events } = testBots();
  const turn = await hire('Ada').begin();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(state.botMessages, 'appendBotMessage').mockImplementation(() => {
    throw new Error('disk full');
  });
  turn.end();
  const errorMessage = 'The answer could not be stored: disk full';
  expect(await service.runEnding(turn.runId)).toMatchObject({ status: 'error', errorMessage });
  expect(events().slice(-4, -1)).toMatchObject([
    { status: 'error' },
    { message: errorMessage },
    { type: 'run.finished' },
  ]);
});

test('clearing a thread stops its run and its peer, and no CLI remembers it', async () => {
  const { hire, service, state } = testBots();
  const [ada, bob] = [hire('Ada'), hire('Bob')];
  const turn = await ada.begin('A secret');
  turn.tell({ kind: 'delta', text: 'Half' });
  await ada.ask(bob);
  await bob.nextTurn();

  await service.emptyConversation(ada.conversationId, () => state.bots.clearBotConversation(ada.conversationId));
  await expect.poll(() => bob.messages().at(-1)).toMatchObject({ role: 'bot', status: 'canceled' });
  expect([ada.messages(), state.bots.listBotDelegations(), service.activeRuns()]).toEqual([[], [], []]);

  const idle = await ada.begin('Another secret');
  idle.end();
  await service.runEnding(idle.runId);
  await service.emptyConversation(ada.conversationId, () => state.bots.clearBotConversation(ada.conversationId));
  expect((await ada.begin('Hello')).text).not.toContain('secret');
  expect(ada.sessions().map(({ cli }) => cli.isAlive)).toEqual([false, false, true]);
});

test('Stop takes back the sign-ins that were asked for, a cleared chat keeps none, and the end of the app all', async () => {
  const { hire, service, state } = testBots();
  const ada = hire('Ada');
  const site = (n: number) =>
    state.web.createWebAccount({ label: 'Club', site: `https://club${n}.example` }, { kind: 'user' });
  const ask = (n: number, runId: string) =>
    state.web.createWebLoginRequest({ accountId: site(n).id, botId: ada.id, conversationId: ada.conversationId, runId })
      .id;
  const first = await ada.begin();
  const stopped = ask(1, first.runId);
  service.cancel(first.runId);
  await service.runEnding(first.runId);
  // The person has not said no.
  expect(state.web.getWebLoginRequest(stopped)).toMatchObject({ status: 'canceled', resolvedBy: 'system' });
  ask(2, first.runId);
  await service.emptyConversation(ada.conversationId, () => state.bots.clearBotConversation(ada.conversationId));
  const open = ask(3, (await ada.begin()).runId);
  await service.shutdown();
  expect(state.web.listWebLoginRequests()).toMatchObject([{ id: open, status: 'pending' }]);
});

test.each([
  ['fails', 'browser_open'],
  ['is stopped', 'canceled'],
])('when a request %s, a sign-in under way for a colleague that helps with it ends as: %s', async (how, underWay) => {
  const { hire, service, state } = testBots();
  Object.assign(state.get(), { panes: [aPane({ id: 'window' })] });
  const [ada, bob] = [hire('Ada'), hire('Bob')];
  const { runId, tell } = await ada.begin();
  const delegationId = await ada.ask(bob);
  await bob.nextTurn();
  const signIns = [null, 'closed window', 'window'].map((paneId, n) => {
    const account = state.web.createWebAccount({ label: 'Club', site: `https://club${n}.example` }, { kind: 'user' });
    const { id: botId, conversationId } = bob;
    const asked = { accountId: account.id, botId, conversationId, runId, delegationId };
    const { id } = state.web.createWebLoginRequest(asked);
    if (paneId) state.web.updateWebLoginRequest(id, { status: 'browser_open', paneId });
    return id;
  });
  if (how === 'fails') tell({ kind: 'result', failure: 'Out of credit', text: '' });
  else service.cancel(runId);
  await service.runEnding(runId);
  const ends = signIns.map((id) => state.web.getWebLoginRequest(id)!.status);
  expect(ends).toEqual(['canceled', 'canceled', underWay]);
});

test('clearing the chat of a colleague leaves its card in the chat that it helped, until that is cleared too', async () => {
  const { hire, service, state } = testBots();
  const [ada, bob] = [hire('Ada'), hire('Bob')];
  const { runId } = await ada.begin();
  const delegationId = await ada.ask(bob);
  await bob.nextTurn();
  const account = state.web.createWebAccount({ label: 'Club', site: 'https://club.example' }, { kind: 'user' });
  const { id: botId, conversationId } = bob;
  const { id } = state.web.createWebLoginRequest({ accountId: account.id, botId, conversationId, runId, delegationId });
  const clear = async (chat: string) => {
    await service.emptyConversation(chat, () => state.bots.clearBotConversation(chat));
    return state.web.listWebLoginRequests();
  };
  expect(await clear(conversationId)).toMatchObject([{ id, status: 'canceled', conversationId: ada.conversationId }]);
  expect(await clear(ada.conversationId)).toEqual([]);
});

test('a bot that the person lets use all their accounts no longer waits for their OK', () => {
  const { hire, service, state } = testBots();
  const { id: botId, conversationId } = hire('Ada');
  const account = state.web.createWebAccount({ label: 'Club', site: 'https://club.example' }, { kind: 'user' });
  const asked = { accountId: account.id, botId, conversationId, runId: 'earlier', kind: 'approval' as const };
  const { id } = state.web.createWebLoginRequest(asked);
  const save = (webAccounts: 'always' | 'ask') => {
    service.updateBot(botId, { tools: { ...state.bots.requireBot(botId).tools, webAccounts } });
    return state.web.getWebLoginRequest(id);
  };
  expect([save('ask')?.status, save('always')]).toMatchObject(['pending', { status: 'confirmed', isUnread: true }]);
});

test('deleting a bot frees the one that waits for it, and leaves no right to an account', async () => {
  const afterBotDeleted = vi.fn<() => void>();
  const { hire, service, state } = testBots({ afterBotDeleted });
  const [ada, bob] = [hire('Ada'), hire('Bob')];
  const club = state.web.createWebAccount({ label: 'Club', site: 'https://club.example' }, { kind: 'user' });
  for (const { id } of [ada, bob]) state.web.upsertWebAccountGrant(id, club.id, 'always');
  await ada.begin();
  const waiting = ada.call('await', { taskIds: [await ada.ask(bob)] });
  await bob.nextTurn();
  expect(await service.deleteBot(bob.id)).toMatchObject({ conversations: 1 });
  expect((await waiting).tasks).toMatchObject([{ status: 'canceled' }]);
  expect(state.web.webAccountsView().grants.map(({ botId }) => botId)).toEqual([ada.id]);
  expect(afterBotDeleted).toHaveBeenCalledOnce();
});

test('the end of the app keeps the half answer, lets the person try its requests again, and takes nothing new', async () => {
  const { hire, service, row } = testBots();
  const [ada, bob] = [hire('Ada', { delegation: { canDelegate: true } }), hire('Bob')];
  (await ada.begin()).tell({ kind: 'delta', text: 'Half' });
  const taskId = await ada.ask(bob);
  await service.shutdown();
  expect(ada.messages()[1]).toMatchObject({ text: 'Half', status: 'canceled', delegationIds: [taskId] });
  expect(row(taskId)).toMatchObject({ status: 'failed', error: { code: 'bots/interrupted' }, isUnread: true });
  expect(() => bob.send('Hello')).toThrow('shutting down');
});
