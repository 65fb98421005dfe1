import { expect, test } from 'vitest';
import { maestroState } from '../maestro/fakeMaestro.ts';
import { createMemoryRowStores } from '../repository/rowStores.ts';
import { aCard, aColumn, aMission, aPane, testState } from '../testing.ts';
import { finishedWith } from './index.ts';

test('reports wait for the maestro, the newest hundred of each mission', () => {
  const { state } = testState({ missions: [aMission()], panes: [aPane({ missionId: 'm1', label: 'dev-1' })] });
  const { inbox } = state;
  inbox.inboxReserve({ missionId: 'm1', paneId: 'evu', status: 'blocked', summary: 'in line' });
  for (let n = 0; n <= 100; n++) {
    inbox.inboxPush({ missionId: 'm1', paneId: n ? 'p1' : 'evu', status: 'done', summary: `${n}` });
  }
  inbox.inboxPush({ missionId: 'm2', paneId: 'evu', status: 'blocked', summary: 'other' });
  expect(inbox.inboxUnread('m2')).toMatchObject([{ paneLabel: 'evu', cardId: null, needsDecision: null }]);

  const unread = inbox.inboxList('m1', { unreadOnly: true, markRead: true });
  expect(unread).toHaveLength(100);
  expect(unread[0]).toMatchObject({ summary: '1', read: false, paneLabel: 'dev-1' });
  expect(unread[0]).not.toHaveProperty('suggestedNextAction');
  expect(inbox.inboxUnread('m1')).toEqual([]);
  expect(inbox.inboxList('m1')).toHaveLength(100);
  expect(state.missionLists.getMissionReports('m1')[0]).toMatchObject({ summary: 'in line', isReserve: true });
});

test('what nobody has read, and what has waited in line, is told to the maestro after a restart, once', async () => {
  const missionLists = createMemoryRowStores();
  const run = () => {
    const pane = aPane({ missionId: 'm1', label: 'dev-1' });
    const kit = maestroState({ missions: [aMission({ status: 'running' })], panes: [pane] });
    Object.assign(kit.state, { missionLists });
    return kit;
  };
  const first = run();
  first.snapshot.missions[0]!.status = 'running';
  first.snapshot.panes[0]!.status = 'idle';
  const report = { missionId: 'm1', paneId: 'p1', status: 'done' } as const;
  first.state.inbox.inboxPush({ ...report, summary: 'Read' });
  first.state.inbox.inboxList('m1', { markRead: true });
  first.state.inbox.inboxPush({ ...report, summary: 'Unread' });
  const send = (prompt: string) =>
    first.state.panes.sendInTurn({ paneId: 'p1', missionId: 'm1' }, prompt, {}, () => {});
  first.panes.send = async () => 'busy';
  const long = `Review it.${' Look well.'.repeat(100)}`;
  expect([await send('Build it.'), await send(long)]).toEqual([{ place: 1 }, { place: 2 }]);
  first.panes.send = async (_paneId, prompt) => (prompt === long ? 'busy' : 'taken');
  await expect.poll(() => first.state.panes.waitingPrompts('p1')).toBe(1);
  expect(first.state.inbox.inboxUnread('m1')).toHaveLength(1);

  const second = run(); // the first was killed
  await second.state.missions.resumeMission('m1');
  expect(second.maestro.run.options.brief).toMatch(
    /2 report\(s\) wait for you.*\nThe last .* has read, .*\n {2}dev-1, done: Read$/,
  );
  expect(second.state.inbox.inboxList('m1', { unreadOnly: true, markRead: true })).toMatchObject([
    { summary: 'Unread' },
    { summary: expect.stringContaining(long), status: 'blocked' },
  ]);
  const third = run();
  expect(third.state.inbox.inboxUnread('m1')).toEqual([]);
  third.state.missions.finishMission('m1');
  await third.state.missions.reopenMissionWithMessage('m1', 'A footer, too'); // whoever finished has acted on all
  expect(third.maestro.run.options.brief).toMatch(/footer(?![^]*dev-1, done)/);
});

test('a report is noted on its card, unless that is on the board of another mission', () => {
  const { state, snapshot, pushes } = testState({
    missions: [aMission(), aMission({ id: 'm2' })],
    boardColumns: [aColumn()],
    boardCards: [aCard()],
  });
  const report = { paneId: 'gone', status: 'failed', summary: 'No disk', cardId: 'card1' } as const;
  state.inbox.inboxPush({ ...report, missionId: 'm2' });
  expect(pushes).toEqual([]);
  state.inbox.inboxPush({ ...report, missionId: 'm1' });
  expect(snapshot.boardCards[0]!.activity).toMatchObject([{ actor: 'gone', message: 'report [failed]: No disk' }]);
});

test('who has finished with a card is forgotten when it moves, and not by a note that reads like a move', () => {
  const { state, snapshot } = testState({
    missions: [aMission()],
    panes: [aPane({ missionId: 'm1', label: 'dev-1' })],
    boardColumns: [aColumn(), aColumn({ id: 'other', order: 1 })],
    boardCards: [aCard()],
  });
  const { board, inbox } = state;
  const finished = () => finishedWith(snapshot.boardCards[0]!);
  const report = (status: 'progress' | 'done') =>
    inbox.inboxPush({ missionId: 'm1', paneId: 'p1', status, summary: 'Built', cardId: 'card1' });
  report('progress');
  board.boardCardUpdate('card1', { note: 'report [done]: of the other card' }, 'dev-1');
  expect(finished()).toEqual([]);
  report('done');
  board.boardCardUpdate('card1', { note: 'moved to "the new API", tests green' }, 'dev-1');
  expect(finished()).toEqual(['dev-1']);
  board.boardCardMove('card1', 'other', undefined, 'maestro');
  expect(finished()).toEqual([]);
});

test('a tool call keeps the mission of its pane awake', () => {
  const { state } = testState({ panes: [aPane({ missionId: 'm1' })] });
  const touched: unknown[] = [];
  state.watchdog = { touch: (...call: unknown[]) => touched.push(call) } as unknown as typeof state.watchdog;
  for (const caller of [{ missionId: 'm2' }, { paneId: 'p1' }, { paneId: 'gone' }, {}]) {
    state.inbox.noteMissionActivity(caller);
  }
  expect(touched).toEqual([
    ['m2', 'mcp'],
    ['m1', 'mcp'],
  ]);
});
