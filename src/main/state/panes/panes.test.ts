import type { MissionStatus } from '@halvek/shared/domain/mission';
import { emptyMetrics, type PaneMetrics } from '@halvek/shared/domain/pane';
import { expect, test, vi } from 'vitest';
import type { ContextEnginePort, ContextHooks } from '../contextFeed/ports.ts';
import { aCard, aColumn, aMission, aPane, aWorkspace, testState } from '../testing.ts';
import { resolvePaneCwd } from './create.ts';

const metrics = (fields: Partial<PaneMetrics>): PaneMetrics => ({ ...emptyMetrics(), ...fields });

test.each([
  [undefined, '/w', '/w'],
  [undefined, undefined, '~'],
  ['web/app', '/w', '/w/web/app'],
  ['~', '/w', '~'],
  ['/else', '/w', '/else'],
  ['web', undefined, 'web'],
])('folder %s in workspace %s is %s', (cwd, workspace, expected) => {
  expect(resolvePaneCwd({ cwd }, workspace)).toBe(expected);
});

test('a new pane is in the list before its engine starts it', async () => {
  const { state, snapshot, panes, pushed } = testState({ workspaces: [aWorkspace()] });
  panes.create = async (pane) => {
    state.panes.onPaneEvent({ type: 'status', paneId: pane.id, status: 'idle' });
  };
  const pane = await state.panes.createPane({ workspaceId: 'w1', adapter: 'claude', cwd: 'src' });
  expect(pane).toMatchObject({ label: 'pane-811', index: 1, status: 'idle', cwd: '/project/src', engine: 'real' });
  expect(pane.sessionId).toMatch(/^[0-9a-f-]{36}$/);
  expect(pushed('state:patch')).toEqual([{ panes: [pane] }]);

  const page = await state.panes.createPane({ workspaceId: 'w1', adapter: 'browser', engine: 'real' });
  expect(page).toMatchObject({ label: 'pane-812', index: 2, engine: 'browser', sessionId: null });
  expect(snapshot.panes).toEqual([pane, page]);
});

test('a pane that cannot start leaves no trace, and one closed while it starts stays closed', async () => {
  const { state, snapshot, panes } = testState({ panes: [aPane()] });
  panes.create = async () => {
    throw new Error('cwd "/gone" does not exist.');
  };
  await expect(state.panes.createPane({ workspaceId: 'w1', adapter: 'shell' })).rejects.toThrow('/gone');
  expect(snapshot.panes.map(({ id }) => id)).toEqual(['p1']);

  panes.create = async (pane) => {
    await state.panes.closePane(pane.id);
  };
  await state.panes.createPane({ workspaceId: 'w1', adapter: 'shell' });
  expect(snapshot.panes.map(({ id }) => id)).toEqual(['p1']);
});

test('a model or a web account must fit the pane', async () => {
  const { state, snapshot } = testState();
  const check = (model: string, adapter: 'claude' | 'shell') => () =>
    state.panes.assertPaneModel({ workspaceId: 'w1', adapter, model });
  expect(check('gpt-6-sol', 'claude')).toThrow('Model "gpt-6-sol" runs on the "codex" CLI, not on "claude".');
  expect(check('what', 'claude')).toThrow('Unknown model "what" for the "claude" CLI.');
  expect(check('gpt-6-sol', 'shell')).not.toThrow();

  const account = (adapter: 'shell' | 'browser') =>
    state.panes.createPane({ workspaceId: 'w1', adapter, webAccountId: 'nobody' });
  await expect(account('shell')).rejects.toMatchObject({ code: 'WEB_ACCOUNT_NOT_BROWSER' });
  await expect(account('browser')).rejects.toMatchObject({ code: 'web/not-found' });
  expect(snapshot.panes).toEqual([]);
});

test('closing frees the cards in work, keeps those at a gate, and leaves the spend with the mission', async () => {
  const { state, snapshot } = testState({
    missions: [aMission({ usd: 0.4 })],
    panes: [
      aPane({ id: 'a' }),
      aPane({
        id: 'b',
        index: 2,
        label: 'pane-812',
        missionId: 'm1',
        agentId: 'reviewer',
        metrics: metrics({ usd: 0.4 }),
      }),
      aPane({ id: 'c', index: 3 }),
    ],
    boardColumns: [aColumn({ id: 'dev', role: 'dev' }), aColumn({ id: 'qa', role: 'qa_test' })],
  });
  snapshot.boardCards.push(
    aCard({ id: 'work', columnId: 'dev', assigneePaneId: 'b' }),
    aCard({ id: 'review', columnId: 'qa', assigneePaneId: 'b' }),
  );
  await expect(Promise.all([state.panes.closePane('b'), state.panes.closePane('b')])).resolves.toEqual([true, true]);
  expect(await state.panes.closePane('b')).toBe(false);
  expect(snapshot.panes.map(({ id, index }) => [id, index])).toEqual([
    ['a', 1],
    ['c', 2],
  ]);
  expect(snapshot.missions[0]).toMatchObject({ usd: 0.4, retiredUsd: 0.4 });
  expect(snapshot.closedPanes).toMatchObject([{ metrics: { usd: 0.4 } }]);
  expect(snapshot.boardCards).toMatchObject([
    {
      assigneePaneId: null,
      previousAssigneePaneId: 'b',
      activity: [{ actor: 'evu', message: 'assignee released: pane pane-812 closed while holding this card' }],
    },
    { assigneePaneId: 'b', activity: [] },
  ]);
});

test('closing the panes of a whole mission takes those that open meanwhile', async () => {
  const { state, snapshot, panes, pushed } = testState({
    panes: [aPane({ missionId: 'm1' }), aPane({ id: 'other' })],
    boardCards: [aCard({ assigneePaneId: 'p1' })],
  });
  const onPaneClosed = vi.fn<ContextHooks['onPaneClosed']>();
  const forgetPane = vi.fn<(paneId: string) => void>();
  state.contextEngine = { hooks: { onPaneClosed }, forgetPane } as unknown as ContextEnginePort;
  const close = panes.close.bind(panes);
  panes.close = async (paneId) => {
    await close(paneId);
    if (panes.closed.length === 1) snapshot.panes.push(aPane({ id: 'late', missionId: 'm1' }));
  };
  await state.panes.closePanesWhere(({ missionId }) => missionId === 'm1');
  expect(panes.closed).toEqual(['p1', 'late']);
  expect(onPaneClosed.mock.calls).toMatchObject([[{ cardIds: ['card1'] }], [{ cardIds: [] }]]);
  expect(forgetPane.mock.calls).toEqual([['p1'], ['late']]);
  expect(snapshot.panes).toMatchObject([{ id: 'other', index: 1 }]);
  expect(pushed('state:patch')).toHaveLength(1);
});

test('a closed pane leaves the file in the save that moves its spend into the mission, while others still close', async () => {
  vi.useFakeTimers();
  const { state, panes, repo } = testState({
    missions: [aMission({ usd: 1 })],
    panes: [aPane({ missionId: 'm1', metrics: metrics({ usd: 1 }) }), aPane({ id: 'slow' })],
  });
  vi.runAllTimers();
  panes.close = async () => void vi.runAllTimers();
  await state.panes.closePanesWhere(() => true);
  vi.useRealTimers();
  expect(repo.saves.at(-1)).toEqual(
    new Map<string, unknown>([
      ['missions', new Set(['m1'])],
      ['meta', 'all'],
      ['panes', 'all'],
    ]),
  );
});

test('scrollback and live output join without a gap, counted in UTF-16 units', () => {
  const { state, panes, pushed } = testState({ panes: [aPane()] });
  let output = '';
  panes.scrollback = () => output.slice(-20);
  for (let i = 0; i < 50; i++) {
    const chunk = `${i} 😀\n`;
    const replay = state.panes.scrollbackWithEnd('p1');
    expect(replay.end).toBe(output.length);
    output += chunk;
    state.panes.onPaneEvent({ type: 'data', paneId: 'p1', chunk });
    expect(pushed('pane:event').at(-1)).toMatchObject({ offset: replay.end });
  }
});

test('output is never saved, and spend writes only the rows of its pane and mission', () => {
  vi.useFakeTimers();
  const { state, repo } = testState({ missions: [aMission()], panes: [aPane({ missionId: 'm1' })] });
  vi.runAllTimers();
  repo.saves.length = 0;
  state.panes.onPaneEvent({ type: 'data', paneId: 'p1', chunk: 'text' });
  vi.runAllTimers();
  expect(repo.saves).toEqual([]);
  state.panes.onPaneEvent({ type: 'metrics', paneId: 'p1', metrics: metrics({ usd: 1 }) });
  vi.runAllTimers();
  const rows = new Map<string, unknown>([
    ['panes', new Set(['p1'])],
    ['missions', new Set(['m1'])],
  ]);
  expect(repo.saves).toEqual([rows]);
  vi.useRealTimers();
});

test('an agent is told of attached files, and a shell gets their paths', async () => {
  const { state, panes } = testState({ panes: [aPane(), aPane({ id: 'p2', adapter: 'shell' })] });
  const attachments = [{ path: '/a $(b).pdf', name: 'a $(b).pdf', size: 1, mime: 'application/pdf' }];
  await state.panes.sendToPane('p1', 'Sum it up', { attachments });
  await state.panes.sendToPane('p2', 'cat', { attachments });
  expect(panes.sent.map(({ prompt }) => prompt)).toEqual([
    expect.stringMatching(/^Sum it up\n\n\[USER ATTACHMENTS\]\n/),
    String.raw`cat /a\ \$\(b\).pdf`,
  ]);
});

test('an effort is typed when the pane is free, and again when it was refused', async () => {
  const { state, panes } = testState({ panes: [aPane(), aPane({ id: 'codex', adapter: 'codex' })] });
  state.panes.onPaneEvent({ type: 'status', paneId: 'p1', status: 'thinking' });
  const idle = async () => {
    state.panes.onPaneEvent({ type: 'status', paneId: 'p1', status: 'idle' });
    await Promise.resolve();
  };
  expect(await state.panes.setPaneEffort('p1', 'low')).toEqual({ ok: true, case: 'deferred' });
  expect(panes.sent).toEqual([]);
  await idle();
  await idle();
  expect(panes.sent).toEqual([{ paneId: 'p1', prompt: '/effort low', mayInterrupt: false }]);

  const send = panes.send.bind(panes);
  panes.send = async () => 'asks'; // a question is open in it
  expect(await state.panes.setPaneEffort('p1', 'high')).toEqual({ ok: true, case: 'deferred' });
  panes.send = send;
  await idle();
  expect(panes.sent.at(-1)).toMatchObject({ prompt: '/effort high' });

  expect(await state.panes.setPaneEffort('codex', 'low')).toEqual({ ok: true, case: 'nextPane' });
  expect(await state.panes.setPaneEffort('gone', 'low')).toEqual({ ok: false, case: 'unsupported' });
});

test('a pane near its limit is told once, and again after its context had shrunk', () => {
  const { state, snapshot, panes } = testState({ missions: [aMission()], panes: [aPane({ missionId: 'm1' })] });
  snapshot.settings.contextEngine.checkpointNudge = true;
  state.panes.onPaneEvent({ type: 'status', paneId: 'p1', status: 'idle' });
  for (const contextTokens of [89_999, 90_000, 95_000, 80_000, 91_000]) {
    state.panes.onPaneEvent({ type: 'metrics', paneId: 'p1', metrics: metrics({ contextTokens }) });
  }
  expect(panes.sent).toHaveLength(2);
});

test('a pane near its limit is not told in a stopped mission, and is told later where it could not hear', async () => {
  const { state, snapshot, panes } = testState({ missions: [aMission()], panes: [aPane({ missionId: 'm1' })] });
  snapshot.settings.contextEngine.checkpointNudge = true;
  state.panes.onPaneEvent({ type: 'metrics', paneId: 'p1', metrics: metrics({ contextTokens: 95_000 }) });
  const rests = async (status: MissionStatus) => {
    snapshot.missions[0]!.status = status;
    state.panes.onPaneEvent({ type: 'status', paneId: 'p1', status: 'idle' });
    await new Promise(setImmediate);
    return panes.sent.length;
  };
  expect([await rests('paused'), await rests('aborted')]).toEqual([0, 0]);
  const send = panes.send.bind(panes);
  panes.send = async () => 'busy'; // it was paused while the prompt was on its way
  await rests('running');
  panes.send = send;
  expect([await rests('running'), await rests('running')]).toEqual([1, 1]);
});

test('a password prompt is told to the person, and a file that a tool names is remembered', () => {
  const { state, pushed } = testState({ panes: [aPane()] });
  state.panes.onPaneEvent({ type: 'prompt', paneId: 'p1', kind: 'password' });
  expect(pushed('user:notify')).toMatchObject([{ level: 'warn', paneId: 'p1' }]);
  for (const detail of ['/project/a.ts', '/project/a.ts', '/project/very/lo…', '']) {
    state.panes.onPaneEvent({ type: 'tool_use', paneId: 'p1', tool: 'Edit', detail });
  }
  expect(state.panes.paneFilesTouched('p1')).toEqual(['/project/a.ts']);
});
