import { expect, test } from 'vitest';
import { aCard, aMission, aPane, aTask, testState } from '../state/testing.ts';
import { AuditTrail, RING_MAX } from './audit.ts';

const auditing = (fields: Parameters<typeof testState>[0] = {}, mission = aMission()) => {
  const { state } = testState({ panes: [aPane({ missionId: 'm1' })], ...fields });
  const clock = { now: 10 };
  const audit = new AuditTrail(
    () => state.get(),
    () => clock.now,
  );
  const lines = (limit = 5000) =>
    audit.of(mission, limit).map(({ kind, actor, message }) => `${kind}, ${actor}: ${message}`);
  return { audit, clock, lines };
};

test('what has passed and what the state has dated make one time line', () => {
  const done = aTask({ id: 't2', title: 'Test', status: 'done', result: 'green', assignedPaneId: 'p1' });
  const activity = [{ at: 20, actor: 'qa', message: 'attached evidence "Shot"' }];
  const { audit, lines } = auditing(
    { tasks: [aTask(), done], boardCards: [aCard({ activity })] },
    aMission({ status: 'done', finishedAt: 30, summary: 'Fine' }),
  );
  audit.record('task:update', done);
  audit.record('task:update', aTask({ id: 'other', missionId: 'm2' }));
  audit.record('pane:event', { type: 'tool_use', paneId: 'p1', tool: 'Read', detail: 'a.ts' });
  expect(lines()).toEqual([
    'mission, maestro: mission "Mission" created (free)',
    'task, maestro: task "Task" is pending',
    'task, pane-811: task "Test" is done — green',
    'pane, pane-811: tool Read: a.ts',
    'evidence, qa: [Card] attached evidence "Shot"',
    'mission, maestro: mission finished as "done" — Fine',
  ]);
  expect(lines(1)).toEqual(lines().slice(-1));
});

test('a repetition is no news, except that of a general notice after a while', () => {
  const { audit, clock, lines } = auditing();
  for (const status of ['idle', 'idle', 'thinking', 'idle'] as const) {
    clock.now += 1500;
    audit.record('pane:event', { type: 'status', paneId: 'p1', status });
    audit.record('user:notify', { message: 'Low memory', level: 'warn' });
  }
  expect(lines().filter((line) => line.startsWith('pane'))).toHaveLength(3);
  expect(lines().filter((line) => line === 'notify, evu: [warn] Low memory')).toHaveLength(2);
});

test('an entry that has left the ring is forgotten altogether', () => {
  const { audit, lines } = auditing();
  const record = (id: number) => audit.record('task:update', aTask({ id: `t${id}`, title: `${id}` }));
  for (let id = 0; id <= RING_MAX; id++) record(id);
  expect(lines()[1]).toContain('task "1"');
  record(0);
  expect(lines().at(-1)).toContain('task "0"');
});
