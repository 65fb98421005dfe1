import { expect, test, vi } from 'vitest';
import type { ContextEnginePort, ContextHooks } from '../contextFeed/ports.ts';
import { aMission, aTask, testState } from '../testing.ts';

test('a second plan replaces the first, also in the window', () => {
  const mission = aMission();
  const other = aTask({ id: 'other', missionId: 'm2' });
  const { state, snapshot, pushed } = testState({ missions: [mission], tasks: [aTask({ id: 'old' }), other] });
  mission.status = 'planning';
  const plan = state.tasks.setMissionPlan('m1', ['One', 'Two']);
  expect(plan).toMatchObject([
    { title: 'One', order: 0, status: 'pending', assignedPaneId: null },
    { title: 'Two', order: 1 },
  ]);
  expect(mission.status).toBe('running');
  expect(snapshot.tasks).toEqual([other, ...plan!]);
  expect(pushed('state:patch')).toEqual([{ tasks: snapshot.tasks }]);

  mission.status = 'paused';
  state.tasks.setMissionPlan('m1', ['Three']);
  expect(snapshot.tasks.map(({ title }) => title)).toEqual(['Task', 'Three']);
  expect(mission.status).toBe('paused');
  expect(state.tasks.setMissionPlan('gone', ['One'])).toBeNull();
});

test('only the rows of the plan are saved, the deleted ones too', async () => {
  const { state, repo } = testState({
    missions: [aMission()],
    tasks: [aTask({ id: 'old' }), aTask({ missionId: 'm2' })],
  });
  const plan = state.tasks.setMissionPlan('m1', ['One']);
  await state.shutdown();
  const [first] = repo.saves;
  expect(first !== 'all' && first?.get('tasks')).toEqual(new Set(['old', plan![0]!.id]));
});

test('an update keeps the result and the pane that it does not name, and tells the project memory', () => {
  const { state, snapshot, pushed } = testState({ missions: [aMission()], tasks: [aTask()] }, { now: () => 5 });
  const onTaskChanged = vi.fn<ContextHooks['onTaskChanged']>();
  state.attachContextEngine({ hooks: { onTaskChanged } } as unknown as ContextEnginePort);
  const [task] = snapshot.tasks;
  state.tasks.updateTask('t1', 'running', 'half', 'p1');
  state.tasks.updateTask('t1', 'done', null, null);
  expect(task).toMatchObject({ status: 'done', result: 'half', assignedPaneId: 'p1' });
  expect(pushed('task:update')).toEqual([task, task]);
  expect(onTaskChanged).toHaveBeenLastCalledWith({ workspaceId: 'w1', missionId: 'm1', task, at: 5 });
  expect(state.tasks.updateTask('gone', 'done', null, null)).toBe(false);
});
