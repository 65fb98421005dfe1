import { access, mkdir, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { MissionCreateInput } from '@halvek/shared/ipc/records';
import { afterEach, expect, test, vi } from 'vitest';
import { SQUADS } from '../../catalogue/squads.ts';
import { maestroState } from '../maestro/fakeMaestro.ts';
import { aCard, aColumn, aMission, aPane, aTask, aWorkspace } from '../testing.ts';
import { planFor } from './scripted.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

afterEach(() => void vi.useRealTimers());

const input = (fields: Partial<MissionCreateInput> = {}): MissionCreateInput => ({
  workspaceId: 'w1',
  mode: 'free',
  squadId: null,
  brief: 'Build it',
  maxUsd: null,
  attachments: [],
  e2e: false,
  ...fields,
});

test('a new mission is named after what is there, and stands first', async () => {
  const { state, snapshot } = maestroState({ missions: [aMission({ id: 'old' })] });
  const squad = SQUADS[0]!;
  for (const [fields, name] of [
    [{ name: ' Shop ' }, 'Shop'],
    [{ brief: '  Add a\n greeting page to the shop ' }, 'Add a greeting page'],
    [{ name: ' ', brief: ' ', squadId: squad.id }, squad.name],
    [{ brief: '' }, 'missão'],
  ] as const) {
    expect((await state.missions.createMission(input(fields))).name).toBe(name);
  }
  expect(snapshot.missions.map(({ name }) => name).slice(0, 2)).toEqual(['missão', squad.name]);
  expect(snapshot.missions.at(-1)?.id).toBe('old');
});

test('choices that name nothing are left out of a new mission', async () => {
  const figma = { mode: 'desktop' as const, personalAccessToken: '', fileUrls: [], notes: '' };
  const workspace = aWorkspace({ figmaSources: ['a', 'b'].map((id) => ({ ...figma, id, name: id })) });
  const { state } = maestroState({ workspaces: [workspace] });
  const chosen = input({
    figmaSourceIds: ['b', 'x', 'a'],
    modelPool: ['sonnet', 'nothing'],
    agentModels: { pilot: 'sonnet', reviewer: 'nothing' },
  });
  expect(await state.missions.createMission(chosen)).toMatchObject({
    figmaSourceIds: ['b', 'a'],
    modelPool: ['sonnet'],
    agentModels: { pilot: 'sonnet' },
  });
  expect(await state.missions.createMission({ ...chosen, workspaceId: 'gone' })).toMatchObject({ figmaSourceIds: [] });
});

test('a scripted plan has a fix and a second audit after the security audit', () => {
  const squad = { ...SQUADS[0]!, agentIds: ['pilot', 'security', 'reviewer'] };
  expect(planFor(squad, 'Brief').map(({ agentId, durationMs }) => [agentId, durationMs])).toEqual([
    ['pilot', 7000],
    ['security', 10_500],
    ['pilot', 6500],
    ['security', 5000],
    ['reviewer', 14_000],
    ['reviewer', 6000],
  ]);
  expect(planFor(undefined, 'Brief')).toMatchObject([{ agentId: 'pilot', prompt: 'Brief' }]);
});

test('a scripted mission plays its plan, and stops with a pause', async () => {
  vi.useFakeTimers();
  const mission = aMission({ maestro: 'mock', name: 'Shop: page!' });
  const { state, snapshot, panes } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  expect(mission).toMatchObject({ status: 'running', worktree: 'mission/shop-page-' });
  await vi.advanceTimersByTimeAsync(899);
  expect(snapshot.panes).toEqual([]);
  expect(() => state.missions.archiveMission('m1')).toThrow('ainda está em andamento');
  expect(mission.archived).toBe(false);
  state.missions.pauseMission('m1');
  await vi.advanceTimersByTimeAsync(20_000);
  expect(snapshot.panes).toEqual([]);

  await state.missions.resumeMission('m1');
  await vi.advanceTimersByTimeAsync(900 + 800);
  expect(panes.sent).toMatchObject([{ prompt: 'Do it' }]);
  expect(snapshot.panes).toMatchObject([{ engine: 'mock' }]); // never a real agent
  expect(snapshot.tasks).toMatchObject([{ status: 'running', assignedPaneId: snapshot.panes[0]?.id }]);
  await vi.advanceTimersByTimeAsync(9000);
  expect(snapshot.tasks).toMatchObject([{ status: 'done', result: 'entregue' }]);
  expect(mission).toMatchObject({ status: 'done', summary: '1/1 tarefas concluídas · $0.00 gastos' });
});

test('at its ceiling a mission stops, its executors are interrupted, and only more money resumes it', async () => {
  const mission = aMission({ maxUsd: 1 });
  const executor = aPane({ id: 'p1', missionId: 'm1' });
  const { state, snapshot, maestro, panes, pushed } = maestroState({
    missions: [mission],
    panes: [executor],
    boardColumns: [aColumn()],
    boardCards: [aCard()],
  });
  await state.missions.startMission('m1');
  state.tasks.setMissionPlan('m1', ['One', 'Two', 'Three']);
  state.tasks.updateTask(snapshot.tasks[0]!.id, 'done', null, null);
  state.tasks.updateTask(snapshot.tasks[1]!.id, 'running', null, null);
  state.panes.onPaneEvent({ type: 'status', paneId: 'p1', status: 'thinking' });
  state.panes.onPaneEvent({ type: 'metrics', paneId: 'p1', metrics: { ...executor.metrics, usd: 1 } });

  expect(mission).toMatchObject({ status: 'aborted', summary: 'orçamento excedido', abortedByBudget: true, usd: 1 });
  expect(maestro.run.isStopped).toBe(true);
  expect(panes.interrupted).toEqual(['p1']);
  expect(snapshot.panes.some(({ id }) => id === 'p1')).toBe(true);
  expect(snapshot.boardCards).toHaveLength(1);
  expect(snapshot.tasks.map(({ status }) => status)).toEqual(['done', 'failed', 'failed']);
  expect(pushed('mission:update').at(-1)).toBe(mission);

  expect((await state.missions.setMissionBudgetAndResume('m1', 1)).status).toBe('aborted');
  await expect(state.missions.resumeMission('m1')).rejects.toThrow('Teto atingido');
  expect([mission.status, maestro.runs.length]).toEqual(['aborted', 1]);
  expect((await state.missions.setMissionBudgetAndResume('m1', 2)).status).toBe('running');
  expect(maestro.run.options.brief).toContain('the user just raised the cap');
  expect(mission).toMatchObject({ maxUsd: 2, finishedAt: null, summary: null, abortedByBudget: false });
  expect(snapshot.tasks.map(({ status }) => status)).toEqual(['done', 'pending', 'pending']);
});

test('a renamed mission keeps 80 characters; a blank name changes nothing', () => {
  const { state } = maestroState({ missions: [aMission()] });
  expect(state.missions.renameMission('m1', ' ')).toBeNull();
  expect(state.missions.renameMission('gone', 'Name')).toBeNull();
  expect(state.missions.renameMission('m1', ` ${'a'.repeat(79)} b`)?.name).toBe('a'.repeat(79));
});

test("a deleted mission takes everything of its own along, also panes that open meanwhile, but none of the user's", async () => {
  const boardAttachments = await mkdtemp(path.join(tmpdir(), 'evu-delete-'));
  const files = path.join(boardAttachments, 'm1');
  await mkdir(files);
  const note = { value: '', updatedAt: 1 };
  const { state, snapshot, panes } = maestroState(
    {
      missions: [aMission(), aMission({ id: 'm2' })],
      panes: [
        aPane({ id: 'p1', missionId: 'm1', index: 1 }),
        aPane({ id: 'p2', missionId: 'm2', index: 2 }),
        aPane({ id: 'p3', missionId: 'm1', index: 3 }),
        aPane({ id: 'p4', index: 4 }),
        aPane({ id: 'p5', missionId: 'm1', byPerson: true, index: 5 }),
      ],
      tasks: [aTask(), aTask({ id: 't2', missionId: 'm2' })],
      boardColumns: [aColumn()],
      boardCards: [aCard()],
      memory: [
        { key: 'a', scope: 'mission', missionId: 'm1', ...note },
        { key: 'b', scope: 'workspace', missionId: 'm1', ...note },
      ],
    },
    { folders: { boardAttachments } },
  );
  state.maestros.news.works(snapshot.panes.at(-1)!, 'm1');
  const close = panes.close.bind(panes);
  panes.close = async (paneId) => {
    panes.close = close;
    await state.panes.createPane({ workspaceId: 'w1', adapter: 'claude', missionId: 'm1' });
    await close(paneId);
  };
  const result = await state.missions.deleteMission('m1');
  expect(result.missions.map(({ id }) => id)).toEqual(['m2']);
  expect(result.panes.map(({ id, missionId, index }) => [id, missionId, index])).toEqual([
    ['p2', 'm2', 1],
    ['p4', null, 2],
    ['p5', null, 3],
  ]);
  expect(panes.interrupted).toEqual(['p5']);
  expect(panes.open.size).toBe(0);
  expect(result.tasks.map(({ id }) => id)).toEqual(['t2']);
  expect(result.memory.map(({ key }) => key)).toEqual(['b']);
  expect([...snapshot.boardColumns, ...snapshot.boardCards]).toEqual([]);
  await expect(access(files)).rejects.toMatchObject({ code: 'ENOENT' });

  expect(await state.missions.deleteMission('m1')).toEqual(result);
  expect(() => state.missions.pauseMission('m1')).toThrow('mission m1 not found');
});
