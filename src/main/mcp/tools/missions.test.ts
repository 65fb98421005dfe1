import { expect, test, vi } from 'vitest';
import { aCard, aColumn, aMission, aTask, testTools } from '../kit/testing.ts';
import { missionTools } from './missions.ts';

test('a plan replaces the last one and sets the mission going', async () => {
  const { call, snapshot } = testTools(missionTools, {
    missions: [aMission({ status: 'draft' })],
    tasks: [aTask({ title: 'Old' }), aTask({ id: 'foreign', missionId: 'm2', title: 'Theirs' })],
  });
  const { tasks } = await call('mission_plan_set', { missionId: 'm1', tasks: [{ title: 'Build' }, { title: 'Test' }] });
  expect(tasks).toEqual([
    { taskId: expect.any(String), title: 'Build' },
    { taskId: expect.any(String), title: 'Test' },
  ]);
  expect(snapshot.missions[0]!.status).toBe('running');
  expect(snapshot.tasks.map(({ title }) => title)).toEqual(['Theirs', 'Build', 'Test']);

  const [{ taskId }] = tasks;
  expect(await call('mission_task_update', { taskId, status: 'running', paneId: 'p1' })).toEqual({ ok: true });
  await call('mission_task_update', { taskId, status: 'done', result: 'Built' });
  expect(snapshot.tasks[1]).toMatchObject({ status: 'done', result: 'Built', assignedPaneId: 'p1' });
  expect(await call('mission_task_update', { taskId: 'x', status: 'done' })).toEqual({
    ok: false,
    code: 'NO_TASK',
    message: `Task "x" does not exist. Valid ids: ${tasks[0].taskId} ("Build"), ${tasks[1].taskId} ("Test").`,
  });
  expect(await call('mission_task_update', { taskId: 'foreign', status: 'done' })).toMatchObject({
    code: 'FOREIGN_MISSION',
  });
});

test('a mission keeps a short name and tells its cost', async () => {
  const { call } = testTools(missionTools, {
    missions: [aMission({ usd: 0.004, maxUsd: 5, inputTokens: 10, outputTokens: 2 })],
  });
  const rename = (name: string, missionId = 'm1') => call('mission_rename', { missionId, name });
  expect(await rename(` ${'x'.repeat(100)}`)).toEqual({ ok: true, name: 'x'.repeat(80) });
  expect(await rename('  ')).toMatchObject({ code: 'INVALID_NAME' });
  expect(await rename('Theirs', 'm2')).toMatchObject({ code: 'FOREIGN_MISSION' });
  const cost = { ok: true, usd: 0.004, formatted: '$0.0040', maxUsd: 5, inputTokens: 10, outputTokens: 2 };
  expect(await call('mission_cost', { missionId: 'm1' }, {})).toEqual(cost);
  expect(await call('mission_cost', { missionId: 'gone' }, {})).toMatchObject({ code: 'NO_MISSION' });
});

test("a mission ends only with the user's consent and without open cards", async () => {
  const { call, snapshot, state } = testTools(missionTools, {
    missions: [aMission({ usd: 2 })],
    boardColumns: [aColumn({ title: 'Backlog' }), aColumn({ id: 'done', title: 'Done', order: 1 })],
    boardCards: Array.from({ length: 11 }, (_, n) => aCard({ id: `card${n}`, title: `Card ${n}` })),
  });
  const finish = (leaveBranch = false) =>
    call('mission_finish', { missionId: 'm1', summary: 'All built', leaveBranch });
  expect(await finish()).toMatchObject({ code: 'USER_CONFIRMATION_REQUIRED' });

  snapshot.missions[0]!.closeConfirmedAt = 1;
  const { code, message } = await finish();
  expect(code).toBe('OPEN_CARDS');
  expect(message).toContain('11 card(s) are still outside the done column — "Card 0" (Backlog), "Card 1" (Backlog)');
  expect(message).toContain('"Card 9" (Backlog), …. There is NO force override.');

  for (const card of snapshot.boardCards) card.columnId = 'done';
  const unmerged = vi.spyOn(state.missions, 'unmergedBranch').mockResolvedValue('mission/page');
  expect(await finish()).toMatchObject({ code: 'NOT_MERGED', message: expect.stringContaining('"mission/page"') });
  vi.spyOn(state.missions, 'workBesideBranch').mockResolvedValueOnce('It has 1 file(s) with uncommitted changes.');
  expect(await finish(true)).toMatchObject({ code: 'NOT_MERGED', message: expect.stringContaining('1 file(s)') });
  unmerged.mockResolvedValue(null);
  expect(await finish()).toEqual({ ok: true, usd: 2 });
  expect(snapshot.missions[0]).toMatchObject({ status: 'done', summary: 'All built' });
});

test.each([
  ['writes that there is more to do', 'USER_CONFIRMATION_REQUIRED', 'running'],
  ['pauses the mission', 'MISSION_PAUSED', 'paused'],
  ['closes it', 'MISSION_PAUSED', 'done'],
])('a mission does not end when the user %s while git still looks at its branch', async (_what, code, status) => {
  const { call, state, snapshot } = testTools(missionTools, { missions: [aMission()] });
  Object.assign(snapshot.missions[0]!, { status: 'running', closeConfirmedAt: 1 });
  vi.spyOn(state.missions, 'unmergedBranch').mockImplementation(async () => {
    if (status === 'paused') state.missions.pauseMission('m1');
    else if (status === 'done') state.missions.finishMission('m1');
    else state.missions.recordCloseAnswer('m1', 'Wait, the footer is missing');
    return null;
  });
  expect(await call('mission_finish', { missionId: 'm1', summary: 'All built' })).toMatchObject({ code });
  expect(snapshot.missions[0]!.status).toBe(status);
  expect(snapshot.missions[0]!.summary).not.toBe('All built');
});
