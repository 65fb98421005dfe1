import { describe, expect, test, vi } from 'vitest';
import type { PaneStatus } from '@halvek/shared/domain/pane';
import type { AppSnapshot } from '@halvek/shared/ipc/snapshot';
import { aCard, aColumn, aMission, aPane, testTools } from '../kit/testing.ts';
import type { ToolServices } from '../kit/services.ts';
import type { WaitClock } from '../kit/waitClock.ts';
import { boardDigest, fleetDigest } from './fleetDigest.ts';
import { paneTools } from './panes.ts';
import { reportTools } from './report.ts';

const busy = (id = 'dev') => aPane({ id, label: id, missionId: 'm1', status: 'starting' });

/** `at` says what happens at which time of the wait. */
const waiting = (fields: Partial<AppSnapshot>, at: Record<number, () => void> = {}, services: ToolServices = {}) => {
  let time = 0;
  const clock: WaitClock = {
    now: () => time,
    async sleep(ms) {
      const end = time + ms;
      for (; time < end; time++) at[time]?.();
    },
  };
  const kit = testTools(
    (tools) => [...paneTools(tools, clock), ...reportTools(tools)],
    { missions: [aMission({ usd: 1.5, maxUsd: 5 })], ...fields },
    services,
  );
  const report = () => kit.state.inbox.inboxPush({ missionId: 'm1', paneId: 'dev', status: 'done', summary: 'Built' });
  return {
    ...kit,
    report,
    time: () => time,
    wait: (args = {}, caller?: object) => kit.call('pane_wait_any', args, caller),
  };
};

describe('pane_wait_any', () => {
  test('returns after the time with everything that is known', async () => {
    const host = { totalBytes: 8, availableBytes: 4, source: 'proc', sampledAt: 1 };
    const { wait, time } = waiting(
      { panes: [busy()] },
      {},
      { memoryGovernor: () => ({ host: async () => host }) as never },
    );
    expect(await wait({ paneIds: ['dev', 'gone'], timeoutMs: 5000 })).toMatchObject({
      ready: [],
      timedOut: true,
      reports: [],
      panes: [{ paneId: 'dev', label: 'dev', status: 'starting', usd: 0 }],
      cost: { usd: 1.5, formatted: '$1.50', maxUsd: 5 },
      fleet: { hostMemory: host },
      ignored: ['gone'],
    });
    expect(time()).toBe(5000);
  });

  test('collects those that land shortly after the first, unless one asks', async () => {
    const [first, second, third] = [busy('a'), busy('b'), busy('c')];
    const { wait, time } = waiting(
      { panes: [first, second, third] },
      {
        1000: () => (first.status = 'idle'),
        2000: () => (second.status = 'waiting_for_input'),
        4000: () => (third.status = 'idle'),
      },
    );
    const { ready } = await wait();
    expect(ready).toEqual([
      { paneId: 'a', label: 'a', status: 'idle', usd: 0 },
      {
        paneId: 'b',
        label: 'b',
        status: 'waiting_for_input',
        usd: 0,
        needsAnswer: true,
        question: '(question not captured)',
        choices: [],
      },
    ]);
    expect(time()).toBe(2400);
  });

  test('a pane that rests ends one wait, and no other until it has worked again', async () => {
    const kit = waiting({ panes: [busy('a'), busy('b')] }, { 9000: () => become('b', 'idle') });
    const become = (paneId: string, status: PaneStatus) =>
      kit.state.panes.onPaneEvent({ type: 'status', paneId, status });
    become('b', 'thinking');
    become('a', 'idle');
    const wait = () => kit.wait({ settleMs: 0, timeoutMs: 5000 });
    expect(await wait()).toMatchObject({ timedOut: false, ready: [{ paneId: 'a' }] });
    expect(await wait()).toMatchObject({ timedOut: true, hint: expect.stringContaining('still busy') });
    become('a', 'thinking');
    become('a', 'idle');
    expect(await wait()).toMatchObject({ timedOut: false, ready: [{ paneId: 'a' }] });
    expect(kit.time()).toBe(5000);
    expect(await wait()).toMatchObject({
      ready: [{ paneId: 'a' }, { paneId: 'b' }],
      hint: expect.stringContaining('None'),
    });
    expect(await wait()).toMatchObject({ timedOut: true, hint: expect.stringContaining('None') });
  });

  test('a question is to be answered when it is new, also while the user is asked another', async () => {
    const kit = waiting({ panes: [busy()] });
    kit.state.missions.markMissionCloseAsked('m1');
    kit.state.panes.onPaneEvent({ type: 'status', paneId: 'dev', status: 'waiting_for_input' });
    const first = await kit.wait();
    expect(first).toMatchObject({ ready: [{ needsAnswer: true }] });
    expect(first.hint).toBeUndefined();
    expect(await kit.wait()).toMatchObject({ ready: [], hint: expect.stringContaining('None') });
  });

  test('a report wakes, and is given once', async () => {
    const kit = waiting({ panes: [busy()] }, { 3000: () => kit.report() });
    expect(await kit.wait({ settleMs: 0 })).toMatchObject({
      timedOut: false,
      ready: [],
      reports: [{ summary: 'Built', read: false }],
    });
    expect(await kit.wait({ timeoutMs: 1000 })).toMatchObject({ timedOut: true, reports: [] });
  });

  test('who has reported does not wake again by coming to rest, until it gets more work', async () => {
    const [dev, reviewer] = [busy(), aPane({ id: 'qa', missionId: 'm1', agentId: 'reviewer' })];
    const kit = waiting({ panes: [dev, reviewer] });
    const send = () => kit.call('pane_send', { paneId: 'qa', prompt: 'Test it' });
    await send();
    reviewer.status = 'thinking';

    await kit.call(
      'agent_report',
      { status: 'done', summary: 'PASS' },
      { caller: 'pilot', missionId: null, paneId: 'qa' },
    );
    expect(await kit.wait()).toMatchObject({ reports: [{ summary: 'PASS' }] });
    reviewer.status = 'idle';
    expect(await kit.wait({ timeoutMs: 1000 })).toMatchObject({ timedOut: true });
    await send();
    expect(await kit.wait({ timeoutMs: 1000 })).toMatchObject({ timedOut: true });
    reviewer.status = 'done';
    expect(await kit.wait()).toMatchObject({ timedOut: false, ready: [{ paneId: 'qa' }] });
  });

  test('a call that nobody waits for leaves the reports to the next one', async () => {
    const call = new AbortController();
    const kit = waiting(
      { panes: [busy()] },
      {
        1000: () => {
          call.abort();
          kit.report();
        },
      },
    );
    await kit.wait({}, { missionId: 'm1', signal: call.signal });
    expect(kit.time()).toBeLessThan(2000);
    expect(await kit.wait()).toMatchObject({ reports: [{ summary: 'Built' }] });
  });

  test('a change of the board wakes only when it leaves something to do', async () => {
    const card = aCard({ columnId: 'dev', assigneePaneId: 'dev' });
    const { wait, time } = waiting(
      {
        panes: [busy()],
        boardColumns: [
          aColumn({ id: 'dev', role: 'dev' }),
          aColumn({ id: 'sec', role: 'sec_test' }),
          aColumn({ id: 'qa', role: 'qa_wait' }),
        ],
        boardCards: [card],
      },
      { 1000: () => (card.columnId = 'sec'), 5000: () => (card.columnId = 'qa') },
    );
    const { fleet, board } = await wait({ settleMs: 0 });
    expect(time()).toBe(5400);
    expect(fleet.nudge).toMatch(/^1 card\(s\) em Aguardando QA sem revisor: Card\. A missão NÃO TEM pane de revisor/);
    expect(board.waitingForQa).toEqual([{ cardId: 'card1', title: 'Card', assigneePaneId: 'dev' }]);
  });

  test('without a pane to watch it returns at once; a whole fleet has no browser in it', async () => {
    const { wait, time } = waiting({ panes: [aPane({ id: 'web', missionId: 'm1', engine: 'browser' })] });
    expect(await wait()).toMatchObject({ timedOut: false, ready: [], panes: [] });
    expect(time()).toBe(0);
  });

  test("a pane of the user's own is no executor; what it asks is theirs to answer", async () => {
    const own = aPane({ id: 'own', missionId: 'm1', byPerson: true });
    const { wait, time, panes, snapshot } = waiting({ panes: [own, busy()] });
    snapshot.panes[0]!.status = 'idle';
    expect(await wait({ timeoutMs: 1000 })).toMatchObject({ panes: [{ paneId: 'dev' }], fleet: { idleExecutors: [] } });

    snapshot.panes[0]!.status = 'waiting_for_input';
    panes.prompts.set('own', { kind: 'confirm', question: 'Delete it?', choices: ['yes', 'no'] });
    const both = { paneIds: ['own', 'dev'], timeoutMs: 9000, settleMs: 0 };
    expect(await wait(both)).toMatchObject({ ready: [{ paneId: 'own', owner: 'user', question: 'Delete it?' }] });
    expect(time()).toBe(1000);
    expect(await wait(both)).toMatchObject({ ready: [], timedOut: true });
  });

  test.each([{ missionId: 'm1', byPerson: true }, { missionId: null }])(
    'a card that the user has put into a pane of their own has somebody who does it: %o',
    async (fields) => {
      const { wait } = waiting({
        boardColumns: [aColumn()],
        boardCards: [aCard({ assigneePaneId: 'own' })],
        panes: [aPane({ id: 'own', ...fields })],
      });
      expect((await wait()).fleet).toMatchObject({ orphanCards: [], idleExecutors: [], stalledPanes: [] });
    },
  );

  test('a maestro with a full context is told to start anew, and at last refused', async () => {
    const notice = { required: true, contextTokens: 170_000, limit: 160_000, rotationsLeft: 0 };
    const check = vi
      .fn<() => unknown>()
      .mockReturnValueOnce(notice)
      .mockReturnValue({ refuse: 'Call maestro_yield now.' });
    let degraded = false;
    const contextEngine = {
      enabled: true,
      status: () => ({ degraded }),
      recycle: { check },
      decisions: { digest: () => ({ panesNearLimit: [] }) },
    };
    const { wait } = waiting({}, {}, { contextEngine: contextEngine as never });
    const { context, recycle } = await wait();
    expect(context).toEqual({ panesNearLimit: [] });
    expect(recycle).toMatchObject(notice);
    expect(recycle.message).toMatch(
      /^CONTEXT RECYCLE REQUIRED — your context is 170000 tokens, over the 160000 limit;/,
    );
    expect(await wait()).toMatchObject({ code: 'MAESTRO_CONTEXT_RECYCLE' });
    degraded = true; // it could not yield
    expect(await wait()).toMatchObject({ ok: true });
  });
});

test('the inbox can be looked at without emptying it', async () => {
  const { call, state } = waiting({});
  state.inbox.inboxPush({ missionId: 'm1', paneId: 'dev', status: 'blocked', summary: 'Stuck' });
  const counts = { unread: 1, needsDecision: 1, suggestions: 0, reports: [{ summary: 'Stuck' }] };
  expect(await call('mission_inbox', { markRead: false })).toMatchObject(counts);
  expect(await call('mission_inbox')).toMatchObject({ ...counts, unread: 0 });
  expect(await call('mission_inbox')).toMatchObject({ reports: [] });
  expect(await call('mission_inbox', { unreadOnly: false })).toMatchObject({ reports: [{ read: true }] });
});

test('a card that its checker was sent counts as checked, while that pane works; not one that its developer holds', () => {
  const digest = (isAtWorkOn: boolean, assigneePaneId = 'reviewer') =>
    boardDigest({
      columns: [aColumn({ role: 'qa_wait' })],
      cards: [aCard({ assigneePaneId })],
      executors: [],
      usersPanes: [],
      reviewerLoad: [{ paneId: 'reviewer', label: 'reviewer', cards: 1 }],
      securityLoad: [],
      silentMs: () => null,
      isAtWorkOn: () => isAtWorkOn,
    });
  expect(digest(false)).toMatchObject({ waitingForQa: [{ cardId: 'card1' }], inTest: [] });
  expect(digest(true)).toMatchObject({ waitingForQa: [], inTest: [{ cardId: 'card1' }] });
  expect(digest(true, 'dev')).toMatchObject({ waitingForQa: [{ cardId: 'card1' }], inTest: [] });
});

describe('orders to the maestro', () => {
  const roles = ['backlog', 'dev', 'sec_wait', 'qa_wait', 'bug', 'done'] as const;
  const card = (columnId: (typeof roles)[number], assigneePaneId: string | null = null) =>
    aCard({ id: columnId, title: columnId, columnId, assigneePaneId });
  const pane = (id: string, status: 'idle' | 'thinking' | 'error' = 'idle') =>
    aPane({ id, label: id, agentId: id, status });
  const load = (paneId: string) => [{ paneId, label: paneId, cards: 0 }];
  const order = (cards: ReturnType<typeof card>[], executors: ReturnType<typeof pane>[], more = {}) =>
    fleetDigest({
      columns: roles.map((role, at) => aColumn({ id: role, role, order: at })),
      cards,
      executors,
      usersPanes: [],
      reviewerLoad: [],
      securityLoad: [],
      silentMs: () => null,
      isAtWorkOn: () => false,
      ...more,
    }).nudge;

  test.each([
    ['nothing to do', order([card('dev', 'a'), card('done')], [pane('a', 'thinking')]), /^$/],
    [
      'a card that was finished where it lay',
      order([{ ...card('backlog'), activity: [{ at: 1, actor: 'a', message: 'report [done]: Built' }] }], [pane('a')]),
      /^1 executor\(es\) parado\(s\) sem card/,
    ],
    [
      'no auditor',
      order([card('sec_wait')], []),
      /^1 card\(s\) no gate de segurança sem auditor: sec_wait\. A missão NÃO TEM/,
    ],
    [
      'an auditor that is not the holder',
      order([card('sec_wait')], [pane('s', 'thinking')], { securityLoad: load('s') }),
      /sem auditor: sec_wait\. Atribua ao agente de segurança/,
    ],
    [
      'a free reviewer beside a waiting card',
      order([card('qa_wait')], [pane('reviewer')], { reviewerLoad: load('reviewer') }),
      /Atribua a um revisor .* 1 revisor\(es\) livre\(s\) \(reviewer\) com card esperando QA/,
    ],
    ['a bug of nobody', order([card('bug')], []), /^1 bug\(s\) sem dono: bug\./],
    [
      'holders that can not work',
      order([card('dev', 'broken'), card('bug', 'gone')], [pane('broken', 'error')]),
      /^2 card\(s\) com dono que não pode trabalhar: dev \(dev, pane em erro\), bug \(bug, pane não existe mais\)\. Reatribua/,
    ],
    [
      'work and hands',
      order([card('backlog')], [pane('a')]),
      /^1 card\(s\) sem dono no backlog e 1 executor\(es\) parado\(s\)/,
    ],
    ['work without hands', order([card('backlog')], [pane('a', 'thinking')]), /e nenhum executor livre: abra pane/],
    ['hands without work', order([], [pane('a')]), /^1 executor\(es\) parado\(s\) sem card/],
    ['those who check', order([], [pane('security'), pane('reviewer')]), /^$/],
    [
      'a developer whose card is checked',
      order([{ ...card('qa_wait', 'r'), previousAssigneePaneId: 'a' }], [pane('a'), pane('r', 'thinking')], {
        reviewerLoad: load('r'),
      }),
      /^$/,
    ],
    [
      'silence',
      order([], [pane('a', 'thinking')], { silentMs: () => 301_000 }),
      /^Possível travamento: a \(thinking, 5 min em silêncio\)\./,
    ],
  ])('%s', (_case, nudge, expected) => {
    expect(nudge ?? '').toMatch(expected);
  });
});
