import { expect, test } from 'vitest';
import { defaultSnapshot } from '../../state/settings/defaults.ts';
import { aCard, aColumn, aMission, aPane, aTask, aWorkspace } from '../../state/testing.ts';
import { pageMessages, splitChunks, toRemoteBoard, toRemoteSnapshot } from './views.ts';

test('a phone sees what is open, the latest missions first, and a board in its order', () => {
  const snapshot = {
    ...defaultSnapshot(),
    workspaces: [aWorkspace(), aWorkspace({ id: 'w2', closed: true })],
    missions: [
      aMission({ id: 'old', archived: true, startedAt: 999 }),
      ...Array.from({ length: 250 }, (_, at) => aMission({ id: `m${at}`, startedAt: at })),
      aMission({ id: 'ended', finishedAt: 500.5 }),
    ],
    tasks: (['done', 'running', 'failed'] as const).map((status) => aTask({ missionId: 'ended', status })),
    panes: [aPane({ closedAt: 1 })],
    boardColumns: [aColumn({ title: 'Em teste', order: 1 }), aColumn({ id: 'col0', title: 'Ideas' })],
    boardCards: [aCard({ id: 'b', order: 1, assigneePaneId: 'p1' }), aCard({ id: 'a' })],
  };
  const { workspaces, missions, panes } = toRemoteSnapshot(snapshot);
  expect([workspaces.length, missions.length, panes.length, missions[1]!.id]).toEqual([1, 200, 0, 'm249']);
  expect(missions[0]).toMatchObject({ updatedAt: 500, tasks: { total: 3, done: 1, running: 1 } });
  expect(toRemoteBoard(snapshot, 'm1').columns).toMatchObject([
    { role: 'backlog', cards: [] },
    { role: 'qa_test', cards: [{ assignee: null }, { assignee: 'pane-811' }] },
  ]);
});

test('a page keeps to its budget, and a message that alone is too large is cut', () => {
  const file = { id: 'f', name: 'f', mime: 'a/b' };
  const message = (at: number, text: string, files = 0) =>
    ({ id: `${at}`, role: 'user', at, text, attachments: Array<typeof file>(files).fill(file) }) as const;
  const page = (...list: ReturnType<typeof message>[]) => {
    const result = pageMessages(list, 'newest', 50, 250);
    expect(Buffer.byteLength(JSON.stringify(result))).toBeLessThanOrEqual(250);
    return result;
  };
  expect(page(...[1, 2, 3, 4].map((at) => message(at, 'x'.repeat(30))))).toMatchObject({
    messages: [{ at: 3 }, { at: 4 }],
    hasMore: true,
  });
  expect(page(message(1, '😀'.repeat(99), 1))).toMatchObject({
    messages: [{ text: expect.stringMatching(/^😀{30,}…\[truncated\]$/u), attachments: [] }],
    hasMore: false,
  });
  expect(page(message(1, 'Look', 9)).messages).toMatchObject([
    { text: 'Look…[truncated]', attachments: [file, file, file, file] },
  ]);
});

test('output is never cut within a character', () => {
  expect(splitChunks('abc😀d', 4)).toEqual(['abc', '😀d']);
});
