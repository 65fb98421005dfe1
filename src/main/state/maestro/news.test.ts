import path from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Decision } from '../../maestro/render/openQuestion.ts';
import { testRepository } from '../../project/testRepository.ts';
import { stateHandlers } from '../handlers.ts';
import { aCard, aColumn, aMission, aPane } from '../testing.ts';
import { maestroState } from './fakeMaestro.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A maestro that rests, and its agents "dev" and "qa". */
const resting = async () => {
  const panes = ['dev', 'qa'].map((id) => aPane({ id, label: id, missionId: 'm1', status: 'thinking' }));
  const made = maestroState({ missions: [aMission()], panes });
  const { state, maestro } = made;
  const questions = new Map<string, Decision>();
  state.watchdog = {
    start() {},
    stop() {},
    forget() {},
    askUser: (missionId, decision) => void questions.set(missionId, decision),
    touch(missionId, source) {
      if (source === 'user') questions.delete(missionId);
    },
    pendingDecision: (missionId) => questions.get(missionId) ?? null,
  };
  await state.missions.startMission('m1');
  maestro.run.rests = true;
  const become = (paneId: string, ...statuses: PaneStatus[]) => {
    for (const status of statuses) state.panes.onPaneEvent({ type: 'status', paneId, status });
  };
  /** What the maestro is woken with by what the test does. */
  const hears = async (happens: () => unknown) => {
    const { length } = maestro.run.received;
    await happens();
    await vi.advanceTimersByTimeAsync(2000);
    return maestro.run.received.slice(length).join('\n');
  };
  return { ...made, become, hears };
};

test('a maestro that rests is woken once by each report, and by each pane that finishes, asks or dies', async () => {
  const { state, become, hears } = await resting();
  const report = { missionId: 'm1', paneId: 'dev', status: 'progress', summary: 'Half' } as const;
  expect(await hears(() => state.inbox.inboxPush(report))).toContain('reports that wait for you: 1');
  expect(await hears(() => become('dev', 'idle'))).toContain('dev (dev) has come to rest');
  expect(await hears(() => become('dev', 'idle', 'thinking'))).toBe('');
  expect(await hears(() => become('dev', 'idle', 'thinking', 'idle'))).toContain('dev (dev) has come to rest');
  expect(await hears(() => become('qa', 'waiting_for_input'))).toContain('qa (qa) asks something');
  expect(await hears(() => become('qa', 'error'))).toContain('qa (qa) has ended');
  expect(await hears(() => state.panes.closePane('dev'))).toContain('dev (dev) was closed');
});

test('who has reported does not wake it by coming to rest, but by what it does later', async () => {
  const { state, become, hears } = await resting();
  state.maestros.news.settle('dev');
  expect(await hears(() => become('dev', 'idle'))).toBe('');
  expect(await hears(() => become('dev', 'thinking', 'idle'))).toContain('dev (dev) has come to rest');
  state.maestros.news.settle('qa');
  expect(await hears(() => become('qa', 'waiting_for_input'))).toContain('asks');
  expect(await hears(() => become('qa', 'thinking', 'idle'))).toContain('qa (qa) has come to rest');
});

test('a question that the person answers in the pane itself is closed, and the maestro hears of it', async () => {
  const { state, echo, become, hears } = await resting();
  become('dev', 'waiting_for_input');
  state.maestros.news.tell('dev');
  state.missions.userAsked('m1', 'May the table go?');
  expect(state.missions.maestroTurnState('m1').awaitingUser).toBe(true);
  expect(echo.statuses.at(-1)).toBe('waiting_for_input');
  expect(await hears(() => become('dev', 'thinking'))).toBe('');
  expect(state.missions.maestroTurnState('m1').awaitingUser).toBe(false);
  expect(echo.statuses.at(-1)).toBe('idle');
  expect(await hears(() => become('dev', 'idle'))).toContain(
    'your question to the user is closed: "May the table go?"',
  );
});

test('once the user has committed as they were asked, the question is closed and the merge goes on', async () => {
  const { state, hears } = await resting();
  const { news } = state.maestros;
  const isSettled = vi.fn<() => Promise<boolean>>().mockResolvedValue(false);
  news.mergeWaits('m1', { isSettled });
  state.missions.userAsked('m1', 'Will you commit notes.txt?');
  expect(await hears(() => {})).toBe('');
  isSettled.mockResolvedValue(true);
  expect(await hears(() => vi.advanceTimersByTimeAsync(3000))).toMatch(
    /call it as soon.*"Will you commit notes.txt\?"/s,
  );
  expect(state.missions.awaitsUser('m1')).toBe(false);

  // The answer may be quicker than the look, and a pause may come between.
  news.mergeWaits('m1', { isSettled });
  news.merged('m1');
  expect(await hears(() => vi.advanceTimersByTimeAsync(3000))).toBe('');
  isSettled.mockClear();
  news.mergeWaits('m1', { isSettled });
  state.missions.pauseMission('m1');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(isSettled).not.toHaveBeenCalled();
  await state.missions.resumeMission('m1');
  await vi.advanceTimersByTimeAsync(3000);
  expect(news.take('m1')).toContain('call it as soon');
});

test('a maestro whose user commits later is not told to go on until they have, unless cards are open or it has not tried to merge', async () => {
  const { state, snapshot, hears } = await resting();
  const isSettled = vi.fn<() => Promise<boolean>>().mockResolvedValue(false);
  const awaitsUser = () => state.missions.maestroTurnState('m1').awaitingUser;
  for (const isAtMerge of [false, true]) {
    state.maestros.news.mergeWaits('m1', { isSettled, isAtMerge });
    state.missions.userAsked('m1', 'Will you commit notes.txt?');
    await state.missions.sendUserMessage('m1', 'Yes, tonight');
    expect(awaitsUser()).toBe(isAtMerge);
  }
  snapshot.boardCards.push(aCard());
  expect(awaitsUser()).toBe(false);
  snapshot.boardCards.pop();
  isSettled.mockResolvedValue(true);
  expect(await hears(() => vi.advanceTimersByTimeAsync(3000))).toContain('call it as soon');
  expect(awaitsUser()).toBe(false);
});

test('the question is closed at once while the maestro is busy, and its next tool tells it, once', async () => {
  const { state, maestro, echo, hears } = await resting();
  const { news } = state.maestros;
  maestro.run.rests = false;
  news.mergeWaits('m1', { isSettled: async () => true });
  state.missions.userAsked('m1', 'Will you commit notes.txt?');
  expect(news.isFreed('m1')).toBe(false);
  await vi.advanceTimersByTimeAsync(2100);
  expect(state.missions.awaitsUser('m1')).toBe(false);
  expect(echo.statuses.at(-1)).toBe('thinking');
  expect(news.isFreed('m1')).toBe(true);
  expect(news.takeFreed('m1')).toMatch(/call it as soon.*closed: "Will you commit notes.txt\?"/s);
  expect(news.takeFreed('m1')).toBeNull();
  maestro.run.rests = true;
  expect(await hears(() => state.maestros.heed('m1'))).toBe('');
});

test('a commit is seen at once, however long a look takes', async () => {
  vi.useRealTimers();
  const { state } = await resting();
  const { root, git, write } = testRepository();
  write('notes.txt', 'mine');
  let hasLooked = false;
  const isSettled = async () => {
    if (!hasLooked) await sleep(1000); // by itself, the next look would come after half a minute
    hasLooked = true;
    return git('status', '--porcelain') === '';
  };
  state.maestros.news.mergeWaits('m1', { isSettled, index: path.join(root, '.git/index') });
  await expect.poll(() => hasLooked, { timeout: 10_000 }).toBe(true);
  git('stash', '-u');
  await expect.poll(() => state.maestros.news.isFreed('m1'), { timeout: 10_000 }).toBe(true);
});

test('a commit closes the question about it, also one asked too late, but none about something else', async () => {
  const { state, maestro, hears } = await resting();
  const { news } = state.maestros;
  const isSettled = vi.fn<() => Promise<boolean>>().mockResolvedValue(false);
  news.mergeWaits('m1', { isSettled });
  state.missions.userAsked('m1', 'Will you commit notes.txt?');
  news.mergeWaits('m1', { isSettled }); // it need not ask again
  state.missions.userAsked('m1', 'Which colour?');
  isSettled.mockResolvedValue(true);
  expect(await hears(() => vi.advanceTimersByTimeAsync(3000))).toContain('still open');
  expect(state.missions.awaitsUser('m1')).toBe(true);

  maestro.run.rests = false;
  news.mergeWaits('m1', { isSettled });
  await vi.advanceTimersByTimeAsync(3000);
  state.missions.userAsked('m1', 'Will you commit notes.txt?');
  maestro.run.rests = true;
  expect(await hears(() => state.maestros.heed('m1'))).toContain('closed: "Will you commit notes.txt?"');
  expect(state.missions.awaitsUser('m1')).toBe(false);

  news.mergeWaits('m1', { isSettled });
  expect(await hears(() => vi.advanceTimersByTimeAsync(3000))).toContain('call it as soon'); // before it has asked
  state.missions.userAsked('m1', 'Which colour?');
  news.merged('m1');
  expect(state.missions.awaitsUser('m1')).toBe(true);

  maestro.run.rests = false;
  news.mergeWaits('m1', { isSettled });
  await vi.advanceTimersByTimeAsync(3000);
  news.mergeWaits('m1', { isSettled: async () => false }); // refused again before it has heard that
  maestro.run.rests = true;
  expect(await hears(() => state.maestros.heed('m1'))).toBe('');
});

test('a maestro that rests on a question from before a pause is shown as waiting', async () => {
  const { state, maestro, echo } = await resting();
  state.missions.userAsked('m1', 'Close?', { closes: true });
  state.missions.pauseMission('m1');
  await state.missions.resumeMission('m1');
  state.maestroPanes?.setStatus('m1', 'thinking');
  maestro.run.options.keepAlive.rests();
  expect(echo.statuses.at(-1)).toBe('waiting_for_input');
});

test('a question that is answered during a pause is not open after it', async () => {
  const { state } = await resting();
  state.missions.userAsked('m1', 'Which colour?');
  state.missions.pauseMission('m1');
  expect(state.missions.awaitsUser('m1')).toBe(true);
  await state.missions.sendUserMessage('m1', 'Blue');
  expect(state.missions.awaitsUser('m1')).toBe(false);
});

test('the field of its pane shows what it has asked on a card, until the user answers there', async () => {
  const { state, snapshot } = await resting();
  snapshot.boardColumns.push(aColumn({ missionId: 'm1' }));
  snapshot.boardCards.push(aCard({ id: 'page', missionId: 'm1', title: 'Page' }));
  state.board.boardCardAsk('page', ['Which colour?'], 'maestro');
  const { id: paneId } = snapshot.panes.find(({ engine }) => engine === 'maestro')!;
  const shown = () => stateHandlers(state, () => null)['pane:question']({ paneId }).question;
  expect(shown()).toBe('Page: Which colour?');
  vi.advanceTimersByTime(1);
  await state.missions.sendUserMessage('m1', 'Blue');
  expect(shown()).toBe(null);
});

test('the field of its pane shows the question with its choices, of which a number is enough', async () => {
  const { state, snapshot } = await resting();
  const asked = { question: 'Close it?', choices: ['Close', 'Continue'] };
  state.missions.userAsked('m1', asked.question, { closes: true, choices: asked.choices });
  const { id: paneId } = snapshot.panes.find(({ engine }) => engine === 'maestro')!;
  expect(stateHandlers(state, () => null)['pane:question']({ paneId })).toEqual(asked);
  await state.missions.sendUserMessage('m1', '1');
  expect(snapshot.missions[0]!.closeConfirmedAt).not.toBeNull();
});

test('a number still answers whether to close when a pause has let the watchdog forget the question', async () => {
  const { state, snapshot } = await resting();
  state.missions.userAsked('m1', 'Close it?', { closes: true, choices: ['Close', 'Continue'] });
  state.missions.pauseMission('m1');
  state.watchdog!.touch('m1', 'user'); // what it forgets at its next sweep
  await state.missions.sendUserMessage('m1', '1');
  expect(snapshot.missions[0]!.closeConfirmedAt).not.toBeNull();
});

test('a question about something else stays, also when the maestro answers the pane itself', async () => {
  const { state, snapshot, become } = await resting();
  state.missions.userAsked('m1', 'Which colour?'); // before the pane asks anything
  become('dev', 'waiting_for_input', 'thinking');
  expect(state.missions.awaitsUser('m1')).toBe(true);

  become('dev', 'waiting_for_input');
  state.maestros.news.tell('dev');
  state.missions.userAsked('m1', 'Which colour?');
  state.maestros.news.willAnswer(snapshot.panes.find(({ id }) => id === 'dev')!);
  become('dev', 'thinking');
  expect(state.missions.awaitsUser('m1')).toBe(true);
});

test('a new maestro has heard of nothing', async () => {
  const { state, become, hears } = await resting();
  expect(await hears(() => become('dev', 'idle'))).not.toBe('');
  expect(state.maestros.news.isNews('dev')).toBe(true); // until it has looked
  state.maestros.news.tell('dev');
  expect(state.maestros.news.isNews('dev')).toBe(false);
  state.missions.pauseMission('m1');
  await state.missions.resumeMission('m1');
  expect(state.maestros.news.isNews('dev')).toBe(true);
});

test.each([{ missionId: 'm1', byPerson: true }, { missionId: null }])(
  "a pane of the person's own (%o) wakes no maestro, until they have it work for one",
  async (whose) => {
    const { state, snapshot, become, hears } = await resting();
    const own = aPane({ id: 'own', label: 'own', ...whose });
    snapshot.panes.push(own);
    expect(await hears(() => become('own', 'thinking', 'waiting_for_input', 'thinking', 'idle'))).toBe('');

    const { news } = state.maestros;
    const work = () => {
      news.willWork('own');
      become('own', 'thinking');
      news.works(own, 'm1');
    };
    expect(await hears(work)).toBe('');
    expect(await hears(() => become('own', 'idle'))).toContain('own (own) has come to rest');
    news.tell('own');
    expect(await hears(() => become('own', 'thinking', 'idle'))).toBe('');
    expect(await hears(() => state.panes.closePane('own'))).toBe('');
  },
);

test("a new maestro, or its next turn, knows of the person's own pane that works for it", async () => {
  const { state, snapshot } = await resting();
  snapshot.panes.push(aPane({ id: 'own', missionId: 'm1', byPerson: true }));
  const told = () => [state.missions.nextTurnContext('m1', ''), state.missions.externalKillResumeContext('m1', 137)];
  expect(told().join()).not.toContain('pane own');
  snapshot.panes.at(-1)!.status = 'thinking';
  state.maestros.news.works(snapshot.panes.at(-1)!, 'm1');
  for (const text of told()) expect(text).toContain('pane own');
});

test("beside a pane of the person's own, a maestro without agents has nobody to wait for", () => {
  const panes = [aPane({ missionId: 'm1', byPerson: true })];
  const { state } = maestroState({ missions: [aMission()], panes });
  expect(state.missions.maestroTurnState('m1').livePanes).toBe(false);
});
