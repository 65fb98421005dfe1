import { emptyMetrics, type Pane } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { defaultSnapshot } from '../settings/defaults.ts';
import { aCard, aColumn, aMission, aPane, aTask } from '../testing.ts';
import { repairAfterRestart } from './repair.ts';

const repair = (
  fields: Partial<ReturnType<typeof defaultSnapshot>>,
  resumes: (pane: Pane) => boolean = () => false,
) => {
  const snapshot = { ...defaultSnapshot(), ...fields };
  return { snapshot, ...repairAfterRestart(snapshot, resumes, 99) };
};
const spent = (usd: number) => ({ ...emptyMetrics(), usd });

test('panes that cannot come back leave, and their mission keeps what they spent', () => {
  const { snapshot, changed } = repair({
    missions: [aMission({ status: 'running', usd: 1.5 }), aMission({ id: 'over', status: 'done' })],
    panes: [
      aPane({ id: 'maestro', engine: 'maestro', missionId: 'm1', metrics: spent(1) }),
      aPane({ id: 'worker', missionId: 'm1', metrics: spent(0.5) }),
      aPane({ id: 'assistant', engine: 'halvek' }),
      aPane({ id: 'closed', closedAt: 5 }),
      aPane({ id: 'account', adapter: 'browser', engine: 'browser', webAccountId: 'a1', byPerson: true }),
      aPane({ id: 'old page', adapter: 'browser', engine: 'browser', missionId: 'over' }),
      aPane({ id: 'page', adapter: 'browser', engine: 'browser', missionId: 'm1' }),
      aPane({ id: 'own page', adapter: 'browser', engine: 'browser', missionId: 'over', byPerson: true }),
    ],
  });
  expect(snapshot.panes.map(({ id, status, index }) => [id, status, index])).toEqual([
    ['worker', 'starting', 1],
    ['page', 'starting', 2],
    ['own page', 'starting', 3],
  ]);
  expect(snapshot.missions[0]).toMatchObject({ status: 'paused', usd: 1.5, retiredUsd: 1 });
  expect(snapshot.closedPanes).toMatchObject([{ engine: 'maestro', metrics: { usd: 1 } }]);
  expect(changed).toEqual(new Set(['panes', 'missions', 'meta']));
});

test('only a pane whose session is lost counts on from what it had spent, with an empty context', () => {
  const used = (usd: number) => ({ ...spent(usd), contextTokens: 900 });
  const panes = [aPane({ id: 'kept', metrics: used(1) }), aPane({ id: 'lost', metrics: used(2) })];
  const { snapshot } = repair({ panes }, ({ id }) => id === 'kept');
  expect(snapshot.panes.map(({ usageBase }) => usageBase?.usd)).toEqual([undefined, 2]);
  expect(snapshot.panes.map(({ metrics }) => metrics.contextTokens)).toEqual([900, 0]);
});

test.each([
  [[], 810],
  [[{ index: 1 }, { index: 2 }, { index: 5 }], 815],
  [[{ index: 1, label: 'pane-840' }], 840], // positions shrink when others close
])('no label is given twice: %j', (panes, expected) => {
  expect(repair({ panes: panes.map(aPane) }).lastPaneNumber).toBe(expected);
});

test('interrupted missions wait, with the tasks and cards that their panes held', () => {
  const { snapshot, changed } = repair({
    missions: [aMission({ status: 'planning' }), aMission({ id: 'idle', status: 'draft' })],
    panes: [aPane({ id: 'here' })],
    tasks: [
      aTask({ id: 'running', status: 'running', result: 'half', assignedPaneId: 'here' }),
      aTask({ id: 'done', status: 'done', result: 'all', assignedPaneId: 'gone' }),
      aTask({ id: 'other', status: 'running', missionId: 'idle', assignedPaneId: 'gone' }),
    ],
    boardColumns: [aColumn({ id: 'dev', title: 'Em desenvolvimento' }), aColumn({ id: 'qa', role: 'qa_test' })],
    boardCards: [
      aCard({ id: 'freed', columnId: 'dev', assigneePaneId: 'gone' }),
      aCard({ id: 'held', columnId: 'dev', assigneePaneId: 'here' }),
      aCard({ id: 'at a gate', columnId: 'qa', assigneePaneId: 'gone' }),
    ],
  });
  expect(snapshot.missions.map(({ status }) => status)).toEqual(['paused', 'draft']);
  expect(snapshot.tasks.map(({ status, result, assignedPaneId }) => [status, result, assignedPaneId])).toEqual([
    ['pending', null, null],
    ['done', 'all', null],
    ['running', null, 'gone'],
  ]);
  expect([...changed]).toContain('tasks');
  expect(snapshot.boardCards.map(({ assigneePaneId }) => assigneePaneId)).toEqual([null, 'here', 'gone']);
  expect(snapshot.boardCards[0]).toMatchObject({
    previousAssigneePaneId: 'gone',
    updatedAt: 99,
    activity: [{ at: 99, actor: 'evu', message: 'assignee released: pane gone no longer exists after app restart' }],
  });
});
