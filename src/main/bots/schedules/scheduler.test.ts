import { BotDelegation } from '@halvek/shared/domain/bot/delegation';
import { expect, test, vi } from 'vitest';
import { BotError } from '../../state/core/errors.ts';
import type { BotRunEnding } from '../contract.ts';
import { scheduleNews } from './news.ts';
import { HOUR, testSchedule } from './testing.ts';

const done: BotRunEnding = { status: 'complete', errorCode: null, errorMessage: null, toolUses: 1 };

test('three missed runs fire once, and the next counts from then', async () => {
  const { scheduler, send, row, repo } = testSchedule();
  vi.setSystemTime(Date.now() + 3.5 * HOUR);
  scheduler.start();
  await vi.advanceTimersByTimeAsync(0);
  expect(repo.stored.botSchedules[0]!.nextRunAt).toBeGreaterThan(Date.now()); // killed now, it would not fire again
  await vi.advanceTimersByTimeAsync(0.9 * HOUR);
  expect(send.mock.calls).toEqual([
    [{ conversationId: row().conversationId, text: 'Find leads', trigger: 'schedule' }],
  ]);
  await vi.advanceTimersByTimeAsync(0.1 * HOUR);
  expect(row().runCount).toBe(2);
});

const offline: BotRunEnding = {
  status: 'error',
  errorCode: 'bots/runtime-unavailable',
  errorMessage: 'fetch failed',
  toolUses: 0,
};
test.each<[string, number, Partial<BotRunEnding>, number]>([
  ['had no network yet comes again soon, once', 2, {}, 2],
  ['has used a tool is not tried again', 2, { toolUses: 1 }, 1],
  ['the person has stopped is not tried again', 2, { status: 'canceled' }, 1],
  ['the provider wants later is not tried again', 2, { errorCode: 'bots/rate-limited' }, 1],
  ['came in time and failed waits for its next time', 1, {}, 1],
])('after a sleep, a run that %s', async (_, hoursAsleep, ending, runs) => {
  const { scheduler, send, ends } = testSchedule();
  if (hoursAsleep > 1) vi.setSystemTime(Date.now() + hoursAsleep * HOUR);
  scheduler.start();
  await vi.advanceTimersByTimeAsync(hoursAsleep > 1 ? 0 : HOUR);
  ends[0]!({ ...offline, ...ending });
  await vi.advanceTimersByTimeAsync(HOUR / 4);
  ends[1]?.(offline);
  await vi.advanceTimersByTimeAsync(HOUR / 2);
  expect(send).toHaveBeenCalledTimes(runs);
});

test('a run that was planned by a wrong clock comes after its interval', async () => {
  const { scheduler, send } = testSchedule();
  vi.setSystemTime(Date.now() - 10 * 365 * 24 * HOUR);
  scheduler.start();
  await vi.advanceTimersByTimeAsync(1.5 * HOUR);
  expect(send).toHaveBeenCalledOnce();
});

test('a clock that is behind for the first minute brings no run too early', async () => {
  const { scheduler, send } = testSchedule();
  const now = Date.now();
  vi.setSystemTime(now - 3 * HOUR);
  scheduler.start();
  vi.setSystemTime(now);
  scheduler.arm();
  await vi.advanceTimersByTimeAsync(0.9 * HOUR);
  expect(send).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(0.1 * HOUR);
  expect(send).toHaveBeenCalledOnce();
});

test('thirty days are thirty days, also after a new name; a paused one runs only by hand', async () => {
  const { scheduler, send, id } = testSchedule();
  scheduler.start();
  scheduler.update(id, { every: { value: 30, unit: 'days' } });
  await vi.advanceTimersByTimeAsync(719 * HOUR);
  scheduler.update(id, { name: 'Other', every: { value: 30, unit: 'days' } });
  expect(send).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(send).toHaveBeenCalledOnce();

  scheduler.update(id, { enabled: false });
  expect(await scheduler.runNow(id)).toMatchObject({ runId: 'run-1', schedule: { nextRunAt: null } });
  await vi.advanceTimersByTimeAsync(2000 * HOUR);
  expect(send).toHaveBeenCalledTimes(2);
});

test('one that is paused while an earlier one is being sent does not fire', async () => {
  const { scheduler, send, input } = testSchedule();
  const second = scheduler.create(input);
  send.mockImplementationOnce(
    async () => (scheduler.update(second.id, { enabled: false }), { runId: 'r', messageId: 'r' }),
  );
  scheduler.start();
  await vi.advanceTimersByTimeAsync(HOUR);
  expect(send).toHaveBeenCalledOnce();
});

test.each<[Partial<BotRunEnding>, string, string | undefined]>([
  [{}, 'ok', undefined],
  [{ toolUses: 0 }, 'no_progress', undefined],
  [{ status: 'canceled' }, 'failed', 'The run was stopped.'],
  [{ status: 'error', errorMessage: 'Not logged in' }, 'failed', 'Not logged in'],
])('a run that ends with %j is %s', async (ending, status, message) => {
  const { scheduler, ends, id, row, harness, conversationId } = testSchedule();
  await scheduler.runNow(id);
  harness.beginTurn({ runId: 'run-0', conversationId, trigger: 'manual' });
  harness.endTurn('run-0', { status: ending.status ? 'failed' : 'ok', text: '' });
  ends[0]!({ ...done, ...ending });
  await vi.advanceTimersByTimeAsync(0);
  expect([row().lastStatus, row().lastError?.message]).toEqual([status, message]);
  expect(harness.get(id).runs).toMatchObject([{ status }]);
});

test('a run that nobody allowed to ask another bot is not "ok", while the request is open and when it has lapsed', async () => {
  const { scheduler, ends, state, id, row, botId } = testSchedule();
  const rail = state.bots.createBot({ name: 'Rail' }).id;
  const seen = [];
  for (const [at, status] of (['awaiting_approval', 'expired', 'rejected'] as const).entries()) {
    await scheduler.runNow(id);
    const request = { id: 'hop', rootMessageId: `run-${at}`, conversationId: row().conversationId, hopNumber: 1 };
    const between = { fromBotId: botId, toBotId: rail, request: { objective: 'Find a train' }, status };
    state.bots.upsertBotDelegation(
      BotDelegation.parse({ ...request, ...between, createdAt: 1, updatedAt: 1, ttlMs: 1 }),
    );
    ends[at]!(done);
    await vi.advanceTimersByTimeAsync(0);
    seen.push([row().lastStatus, row().lastError?.message.slice(0, 22)]);
  }
  const unapproved = ['failed', 'Scout may not ask Rail'];
  expect(seen).toEqual([unapproved, unapproved, ['ok', undefined]]); // the person's "Deny" is an answer
});

test('what a run could not get into is missing in that run, and in later ones only if they need it too', async () => {
  const { scheduler, ends, state, id, row, botId, conversationId } = testSchedule();
  const accountId = state.web.createWebAccount({ label: 'Shop', site: 'https://shop.com' }, { kind: 'user' }).id;
  const missing = async (needs: (runId: string) => unknown) => {
    const runId = (await scheduler.runNow(id)).runId!;
    needs(runId);
    ends.at(-1)!(done);
    await vi.advanceTimersByTimeAsync(0);
    return row().lastError?.message.slice(0, 36);
  };
  const use = (how: 'look' | 'act', code: string | null) => (runId: string) =>
    state.web.noteWebUse({ runId, botId }, { accountId, inWindow: how === 'act', code });
  const signIn = 'Scout needed you to sign in to Shop,';
  const ask = (runId: string) => state.web.createWebLoginRequest({ accountId, botId, conversationId, runId });
  expect(await missing(ask)).toBe(signIn);
  expect(await missing(() => {})).toBeUndefined();
  expect(await missing(use('look', 'web/session-expired'))).toBe(signIn);

  const isOpen = use('act', 'web/busy'); // the person left the sign-in window open
  const looks = use('look', null);
  const inUse = 'Scout could not work in Shop, as its';
  expect(await missing((run) => [isOpen(run), looks(run)])).toBe(inUse);
  expect(await missing((run) => [isOpen(run), use('act', 'web/stale-page')(run)])).toBe(inUse);
  expect(await missing((run) => [isOpen(run), use('act', null)(run)])).toBeUndefined();
});

test('a busy thread skips the run; a deleted one is made anew', async () => {
  const { scheduler, send, state, harness, id, conversationId } = testSchedule();
  send.mockRejectedValueOnce(new BotError('bots/busy', 'Busy.'));
  expect(await scheduler.runNow(id)).toMatchObject({
    runId: null,
    schedule: { lastStatus: 'skipped_busy', runCount: 0 },
  });
  expect(harness.get(id).runs).toMatchObject([{ status: 'skipped_busy', trigger: 'manual' }]);
  state.bots.deleteBotConversation(conversationId);
  const { schedule } = await scheduler.runNow(id);
  expect(state.bots.getBotConversation(schedule.conversationId!)?.title).toBe('Leads');
});

test.each<[string, number[], boolean]>([
  ['comes again soon where each column has a wait', [24, 24], true],
  ['waits for its next time where somebody would take two steps', [24, 0], false],
  ['waits for its next time without a board, as nobody knows what it has done', [], false],
])('a run that the quit cuts off %s', async (_, waits, comesAgain) => {
  const { scheduler, restart, ends, forPerson, id, row, send } = testSchedule();
  const stages = [...waits, 0].map((hours, at) => ({ name: `Letter ${at}`, minWaitMinutes: 60 * hours }));
  if (waits.length > 0) forPerson.setPlaybook(id, { stages });
  await scheduler.runNow(id);
  ends[0]!(done);
  await vi.advanceTimersByTimeAsync(0);
  await scheduler.runNow(id);
  scheduler.stop();
  expect(row().lastStatus).toBe('interrupted'); // not the result of the one before
  restart();
  await vi.advanceTimersByTimeAsync(HOUR / 2);
  expect(send).toHaveBeenCalledTimes(comesAgain ? 3 : 2);
});

test('a run that a kill cuts off does not pass for the good one before', async () => {
  const { scheduler, send, ends, id, row } = testSchedule();
  await scheduler.runNow(id);
  ends[0]!(done);
  await vi.advanceTimersByTimeAsync(0);
  await scheduler.runNow(id);
  send.mockRejectedValueOnce(new BotError('bots/busy', 'Busy.'));
  await scheduler.runNow(id); // pressed once more
  expect(row().lastStatus).toBe('interrupted'); // as it lies on the disk now
});

test('nothing comes back of a schedule that is deleted during its run', async () => {
  const { scheduler, ends, state, turnHooks, id, conversationId } = testSchedule();
  await scheduler.runNow(id);
  for (const hook of turnHooks) hook.beginTurn({ runId: 'run-0', conversationId, trigger: 'manual' });
  scheduler.delete(id);
  for (const hook of turnHooks) hook.endTurn('run-0', { status: 'ok', text: '' });
  ends[0]!(done);
  await vi.advanceTimersByTimeAsync(0);
  expect([
    state.bots.listBotSchedules(),
    state.botHarnesses.getBotHarness(id),
    state.botJourneys.getBotJourney(id),
  ]).toEqual([[], null, null]);
});

test("a bot hears of its schedules where the person may speak of them, but not in a schedule's own thread", () => {
  const { state, botId, conversationId } = testSchedule();
  const turn = { botId, conversationId: 'chat', runId: 'r', delegationId: null, chain: [botId], depth: 0 };
  const others = [{ conversationId }, { delegationId: 'task' }, { botId: 'other' }];
  const heard = [{}, ...others].map((other) => scheduleNews(state.bots, { ...turn, ...other }).length);
  expect(heard).toEqual([1, 0, 0, 0]);
  expect(scheduleNews(state.bots, turn)[0]!.text).toContain('schedules ("Leads")');
});
