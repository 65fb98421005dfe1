import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { BoardColumnRole } from '@halvek/shared/domain/columnRole';
import { afterEach, expect, test, vi } from 'vitest';
import type { PluginEvent } from '../pluginHost/events.ts';
import { aCard, aColumn, aMission, aPane, testState } from '../testing.ts';

afterEach(() => vi.useRealTimers());

const column = (id: string, order: number, role: BoardColumnRole | null = null, title = id) =>
  aColumn({ id, title, order, role });

/** A mission with the columns A, B and C, and what plug-ins hear. */
const board = (cards = [aCard()]) => {
  const kit = testState(
    {
      missions: [aMission(), aMission({ id: 'm2' })],
      panes: [aPane({ missionId: 'm1', label: 'dev-1' }), aPane({ id: 'stranger', missionId: 'm2' })],
      boardColumns: [column('A', 0), column('B', 1), column('C', 2), aColumn({ id: 'other', missionId: 'm2' })],
      boardCards: cards,
    },
    { now: () => 50 },
  );
  const events: PluginEvent[] = [];
  kit.state.pluginHost.onPluginEvent((event) => events.push(event));
  /** The cards of a column, as "id:order". */
  const cardsIn = (columnId: string) =>
    kit.snapshot.boardCards
      .filter((card) => card.columnId === columnId)
      .toSorted((a, b) => a.order - b.order)
      .map(({ id, order }) => `${id}:${order}`)
      .join(' ');
  return { ...kit, board: kit.state.board, events, cardsIn };
};
const inA = (...ids: string[]) => ids.map((id, order) => aCard({ id, columnId: 'A', order }));
const messages = (card: { activity: { actor: string; message: string }[] }) =>
  card.activity.map(({ actor, message }) => `${actor}: ${message}`);

test('columns set anew keep the ids of their titles, and take in the cards of those that went', () => {
  const {
    board: ops,
    snapshot,
    events,
  } = board([aCard({ columnId: 'B', order: 4 }), aCard({ id: 'c2', columnId: 'A' })]);
  const columns = ops.boardColumnsSet(
    'm1',
    ['C', 'A', { title: 'Fila', role: 'bug' }, { title: 'Em teste', role: null }, 'A'],
    'maestro',
  );
  expect(columns).toMatchObject([
    { id: 'C', order: 0, role: null },
    { id: 'A', order: 1 },
    { order: 2, role: 'bug' },
    { order: 3, role: 'qa_test' },
    { title: 'A', order: 4 },
  ]);
  expect(new Set(columns.map(({ id }) => id)).size).toBe(5);
  expect(snapshot.boardColumns.map(({ missionId }) => missionId)).toEqual(['m2', 'm1', 'm1', 'm1', 'm1', 'm1']);
  expect(snapshot.boardCards).toMatchObject([
    { columnId: 'C', order: 4, updatedAt: 50 },
    { columnId: 'A', updatedAt: 1 },
  ]);
  expect(messages(snapshot.boardCards[0]!)).toEqual(['maestro: moved to "C" (columns redefined)']);
  expect(events).toMatchObject([{ type: 'board.columns_set', mission: { id: 'm1' }, columns: { length: 5 } }]);
});

test('a refused change leaves everything as it was and shows nothing', () => {
  const {
    board: ops,
    snapshot,
    pushes,
  } = board([
    aCard({ id: 'story', type: 'story', columnId: 'A' }),
    aCard({ id: 'task', parentId: 'story', columnId: 'A' }),
    aCard({ id: 'sub', type: 'subtask', parentId: 'task', columnId: 'A' }),
    aCard({ id: 'foreign', missionId: 'm2', columnId: 'other' }),
  ]);
  const before = structuredClone(snapshot);
  const input = { missionId: 'm1', columnId: 'A', type: 'task', title: 'New' } as const;
  const create = (fields: object) => () => ops.boardCardCreate({ ...input, ...fields }, 'maestro');
  const update = (id: string, patch: object) => () => ops.boardCardUpdate(id, { title: 'New', ...patch }, 'maestro');
  const cases: [() => unknown, string, string][] = [
    [() => ops.boardColumnsSet('gone', [], 'maestro'), 'NO_MISSION', 'Mission "gone"'],
    [() => ops.boardColumnsSet('m1', [], 'maestro'), 'BOARD_NO_COLUMNS', 'at least one'],
    [create({ missionId: 'gone' }), 'NO_MISSION', '"gone"'],
    [create({ columnId: 'other' }), 'NO_COLUMN', '"other"'],
    [create({ parentId: 'foreign' }), 'BOARD_BAD_PARENT', '"foreign" does not exist'],
    [create({ parentId: 'sub' }), 'BOARD_BAD_PARENT', 'A subtask cannot'],
    [create({ assigneePaneId: 'stranger' }), 'BOARD_BAD_ASSIGNEE', '"stranger"'],
    [update('gone', {}), 'NO_CARD', '"gone"'],
    [update('story', { parentId: 'story' }), 'BOARD_BAD_PARENT', 'its own ancestor'],
    [update('story', { parentId: 'task' }), 'BOARD_BAD_PARENT', 'its own ancestor'],
    [update('story', { parentId: 'sub' }), 'BOARD_BAD_PARENT', 'A subtask cannot'],
    [update('story', { assigneePaneId: 'stranger' }), 'BOARD_BAD_ASSIGNEE', '"stranger"'],
    [() => ops.boardCardMove('story', 'other', 0, 'maestro'), 'NO_COLUMN', '"other"'],
  ];
  for (const [run, code, text] of cases) {
    expect(run).toThrow(expect.objectContaining({ code, message: expect.stringContaining(text) }));
  }
  expect(snapshot).toEqual(before);
  expect(pushes).toEqual([]);
});

test('a new card goes last, also where deleted cards have left a gap', async () => {
  const { board: ops, cardsIn } = board(inA('a', 'b', 'c', 'd'));
  await ops.boardCardDelete('a');
  await ops.boardCardDelete('b');
  const { card, warning } = ops.boardCardCreateWithGate(
    { missionId: 'm1', columnId: 'A', type: 'story', title: 'New', parentId: '', assigneePaneId: 'p1' },
    'maestro',
  );
  expect(cardsIn('A')).toBe(`c:2 d:3 ${card.id}:4`);
  expect(card).toMatchObject({ parentId: null, assigneePaneId: 'p1', createdAt: 50, description: '' });
  expect(messages(card)).toEqual(['maestro: created']);
  expect(warning).toBeUndefined();
});

test('an update names what has changed, and signs verdicts by itself', () => {
  const { board: ops, events, pushed } = board();
  const update = (patch: Parameters<typeof ops.boardCardUpdate>[1]) => ops.boardCardUpdate('card1', patch, 'sec-1');
  expect(update({}).updatedAt).toBe(1);
  expect([pushed('state:patch').length, events.length]).toEqual([1, 0]);

  expect(update({ title: 'Card', note: 'Seen' }).updatedAt).toBe(50);
  update({ title: 'Other', assigneePaneId: 'p1', docs: '' });
  const card = update({ securityGate: { status: 'passed', summary: 'Fine' } });
  expect(card.securityGate).toEqual({ status: 'passed', summary: 'Fine', findings: [], at: 50, by: 'sec-1' });
  expect(update({ securityGate: null }).securityGate).toBeNull();
  expect(messages(card)).toEqual([
    'sec-1: Seen',
    'sec-1: updated title, assignee',
    'sec-1: updated securityGate=passed',
    'sec-1: updated securityGate=cleared',
  ]);
  expect(events).toMatchObject([
    { type: 'board.card_updated', changed: [], note: 'Seen' },
    { changed: ['title', 'assignee'], note: null, card: { assignee: { label: 'dev-1' } } },
    {},
    {},
  ]);
});

test.each([
  { to: 'A', order: 0, a: 'c:0 a:1 b:2', b: 'x:0 y:1' },
  { to: 'A', order: undefined, a: 'a:0 b:1 c:2', b: 'x:0 y:1' },
  { to: 'B', order: 1, a: 'a:0 b:1', b: 'x:0 c:1 y:2' },
  { to: 'B', order: 99, a: 'a:0 b:1', b: 'x:0 y:1 c:2' },
])('a move to $to at $order numbers both columns without gaps', ({ to, order, a, b }) => {
  const { board: ops, cardsIn } = board([
    ...inA('a', 'b', 'c'),
    aCard({ id: 'x', columnId: 'B', order: 3 }),
    aCard({ id: 'y', columnId: 'B', order: 7 }),
  ]);
  const { card, handoff } = ops.boardCardMoveWithHandoff('c', to, order, 'maestro');
  expect([cardsIn('A'), to === 'B' ? cardsIn('B') : b]).toEqual([a, b]);
  expect(messages(card)).toEqual([`maestro: moved to "${to}"`]);
  expect(handoff).toBeNull();
});

test('a move on a long board saves only the cards whose content or order has changed', () => {
  vi.useFakeTimers();
  const { board: ops, repo } = board([
    ...inA(...Array.from({ length: 10_000 }, (_, n) => `c${n}`)),
    aCard({ id: 'x', columnId: 'B' }),
  ]);
  vi.runAllTimers();
  repo.saves.length = 0;
  ops.boardCardMove('c9997', 'B', 0, 'maestro');
  vi.runAllTimers();
  const rows = new Set(['c9997', 'c9998', 'c9999', 'x']);
  expect(repo.saves).toEqual([new Map([['boardCards', rows]])]);
});

test('observers hear where a card came from and where it went', () => {
  const { state, board: ops, events } = board();
  const heard: unknown[] = [];
  const hear =
    (name: string) =>
    (...args: unknown[]) =>
      void heard.push([name, ...args]);
  state.evidence = { onCardMoved: hear('moved'), onCardAssigned: hear('assigned') } as unknown as typeof state.evidence;
  state.attachContextEngine({ hooks: { onCardChanged: hear('context') } } as unknown as typeof state.contextEngine);
  ops.boardColumnsSet('m1', ['Doing', 'Bugs'], 'maestro');
  const [doing, bugs] = state.get().boardColumns.filter(({ missionId }) => missionId === 'm1');
  const { card } = ops.boardCardCreateWithGate(
    { missionId: 'm1', columnId: doing!.id, type: 'task', title: 'T', assigneePaneId: 'p1' },
    'maestro',
  );
  ops.boardCardMove(card.id, bugs!.id, undefined, 'maestro');
  const change = { workspaceId: 'w1', missionId: 'm1', card, at: 50 };
  expect(heard).toEqual([
    ['assigned', card.id, 'p1'],
    ['context', { ...change, change: 'created', columnRole: 'dev' }],
    ['moved', { cardId: card.id, fromRole: 'dev', toRole: 'bug', assigneeBefore: 'p1' }],
    ['context', { ...change, change: 'moved', columnRole: 'bug' }],
  ]);
  expect(events.at(-1)).toMatchObject({ type: 'board.card_moved', from: { title: 'Doing' }, to: { title: 'Bugs' } });
});

test('who hands in a card no longer works on its files', () => {
  const { board: ops, state, snapshot } = board([aCard({ columnId: 'A', assigneePaneId: 'p1' })]);
  snapshot.boardColumns.push(column('dev', 3, 'dev'), column('wait', 4, 'qa_wait'), column('end', 5, 'done'));
  snapshot.boardColumns.push(column('later', 6, 'backlog'));
  state.panes.onPaneEvent({ type: 'tool_use', paneId: 'p1', tool: 'Edit', detail: '/project/a.ts' });
  ops.boardCardMove('card1', 'later', undefined, 'user');
  ops.boardCardMove('card1', 'dev', undefined, 'dev-1');
  expect(state.panes.paneFilesTouched('p1')).toHaveLength(1);
  ops.boardCardMove('card1', 'wait', undefined, 'dev-1');
  expect(state.panes.paneFilesTouched('p1')).toEqual([]);

  snapshot.boardCards.push(aCard({ id: 'card2', columnId: 'dev', assigneePaneId: 'p1' }));
  state.panes.onPaneEvent({ type: 'tool_use', paneId: 'p1', tool: 'Edit', detail: '/project/b.ts' });
  ops.boardCardMove('card1', 'end', undefined, 'user'); // what it does for the other card stands
  expect(state.panes.paneFilesTouched('p1')).toEqual(['/project/b.ts']);
});

test('a delete takes the cards below and all evidence, also of those that come meanwhile', async () => {
  const folder = mkdtempSync(path.join(tmpdir(), 'evu-board-'));
  const { state, snapshot, pushed } = testState(
    {
      missions: [aMission()],
      boardColumns: [aColumn()],
      boardCards: [
        aCard({ id: 'sub', type: 'subtask', parentId: 'task' }),
        aCard({ id: 'task', parentId: 'story' }),
        aCard({ id: 'story', type: 'story' }),
        aCard({ id: 'other' }),
      ],
    },
    { folders: { boardAttachments: folder } },
  );
  const evidenceOf = (id: string) => path.join(folder, 'm1', id);
  for (const id of ['story', 'sub', 'other']) mkdirSync(evidenceOf(id), { recursive: true });
  const deleted = state.board.boardCardDelete('story');
  const again = state.board.boardCardDelete('story');
  const late = state.board.boardCardCreate(
    { missionId: 'm1', columnId: 'col1', type: 'task', title: 'Late', parentId: 'story' },
    'maestro',
  );
  // Either can be the faster one, which finds them all.
  expect(await Promise.all([deleted, again])).toContainEqual(['story', 'task', late.id, 'sub']);
  expect(snapshot.boardCards.map(({ id }) => id)).toEqual(['other']);
  expect(['story', 'sub', 'other'].map((id) => existsSync(evidenceOf(id)))).toEqual([false, false, true]);
  expect(pushed('state:patch').at(-1)).toMatchObject({ boardCards: [{ id: 'other' }] });
  rmSync(folder, { recursive: true });
});

test('parents that form a loop in a damaged file hang nothing', async () => {
  const { board: ops, snapshot } = board([
    aCard({ id: 'a', parentId: 'b', columnId: 'A' }),
    aCard({ id: 'b', parentId: 'a', columnId: 'A' }),
    aCard({ id: 'c', columnId: 'A' }),
  ]);
  expect(ops.boardCardUpdate('c', { parentId: 'a' }, 'maestro').parentId).toBe('a');
  expect(await ops.boardCardDelete('a')).toEqual(['a', 'b', 'c']);
  expect(snapshot.boardCards).toEqual([]);
});
