import { expect, test } from 'vitest';
import { BoardCard, BoardColumn, openBoardCards, securityGateSatisfied } from './board.ts';

const card = (fields: object = {}) => ({
  id: 'card',
  missionId: 'm1',
  columnId: 'todo',
  parentId: null,
  type: 'task',
  title: 'Log in',
  assigneePaneId: null,
  order: 0,
  createdAt: 1,
  updatedAt: 1,
  ...fields,
});
const gate = { status: 'failed', at: 1, by: 'sec', summary: '' };

test('cards and columns of an earlier version still load', () => {
  expect(BoardCard.parse(card())).toEqual(
    card({ description: '', securityGate: null, docs: '', activity: [], attachments: [], questions: [] }),
  );
  expect(BoardCard.parse(card({ securityGate: gate })).securityGate).toEqual({ ...gate, findings: [] });
  const column = { id: 'c', missionId: 'm1', title: 'Done', order: 0 };
  expect(BoardColumn.parse(column)).toEqual(column);
});

test('without a security agent every card passes, with one only a passed card', () => {
  const failed = BoardCard.parse(card({ securityGate: gate }));
  const passed = BoardCard.parse(card({ securityGate: { ...gate, status: 'passed' } }));
  expect(securityGateSatisfied(failed, false)).toBe(true);
  expect([BoardCard.parse(card()), failed, passed].map((each) => securityGateSatisfied(each, true))).toEqual([
    false,
    false,
    true,
  ]);
});

test("open cards are all that lie outside the mission's done columns", () => {
  const columns = [
    { id: 'todo', missionId: 'm1', title: 'Odds and ends', order: 0 },
    { id: 'end', missionId: 'm1', title: 'Concluído', order: 1 },
    { id: 'other', missionId: 'm2', title: 'Done', order: 0 },
  ];
  const cards = [
    card({ id: 'unknown role' }),
    card({ id: 'finished', columnId: 'end' }),
    card({ id: 'column gone', columnId: 'gone' }),
    card({ id: 'column of another mission', columnId: 'other' }),
    card({ id: 'of another mission', missionId: 'm2' }),
  ].map((each) => BoardCard.parse(each));
  expect(openBoardCards('m1', columns, cards).map((each) => each.id)).toEqual([
    'unknown role',
    'column gone',
    'column of another mission',
  ]);
});
