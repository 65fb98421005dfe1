import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import type { Mission } from '@halvek/shared/domain/mission';
import { expect, onTestFinished, test, vi } from 'vitest';
import { aMission, aPane, aTask, aWorkspace, testState } from '../testing.ts';
import { MAESTRO_RESPAWN_WINDOW_MS, respawnTimes } from './exit.ts';
import { maestroState } from './fakeMaestro.ts';
import { speakPortuguese } from '../testLanguage.ts';

speakPortuguese();

const notices = (pushed: ReturnType<typeof maestroState>['pushed']) =>
  pushed('user:notify').map(({ level, message }) => `${level}: ${message}`);

test('a start hands the brief to the CLI and shows what it prints', async () => {
  const mission = aMission({ brief: 'Build a shop', maxUsd: 5 });
  const { state, snapshot, maestro, echo } = maestroState({ missions: [mission] });
  const said: string[] = [];
  state.attachMaestroSay((_missionId, line) => said.push(line));

  await state.missions.startMission('m1');
  expect(mission.status).toBe('planning');
  expect(snapshot.panes).toMatchObject([{ engine: 'maestro', missionId: 'm1', agentId: 'maestro', adapter: 'claude' }]);
  expect(maestro.configured).toMatchObject([{ workspace: '/project', mcpServerCmd: ['relay', 'm1'], figma: null }]);
  expect(maestro.run.options).toMatchObject({ brief: 'Build a shop', maxUsd: 5, resuming: false });

  const usage = { input: 1000, output: 100, cacheRead: 0, cacheWrite: 0 };
  maestro.run.options.onOutput(JSON.stringify({ text: 'Hello', usage, say: ['Hi', 'there'] }));
  expect(echo.text).toBe('Hello');
  expect(said).toEqual(['Hi', 'there']);
  expect(mission).toMatchObject({ inputTokens: 1000, outputTokens: 100 });

  await state.missions.setMissionBudgetAndResume('m1', 9);
  expect(maestro.run.options.maxUsd).toBe(9); // one that forgets its turns is told the cap in each
});

test('a maestro hears of a project memory that cannot be read: the project would seem new', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'evu-memory-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  await mkdir(path.join(folder, '.evu/memory/PROJECT.md'), { recursive: true });
  const { state, maestro } = maestroState({ missions: [aMission()], workspaces: [aWorkspace({ path: folder })] });
  await state.missions.startMission('m1');
  expect(maestro.run.options.brief).toContain('não é um arquivo do projeto');
});

test('a maestro may replace in the project memory what its brief has told it', async () => {
  const folder = await mkdtemp(path.join(tmpdir(), 'evu-memory-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const { state } = maestroState({ missions: [aMission()], workspaces: [aWorkspace({ path: folder })] });
  const note = (content: string) => state.memory.projectMemory('w1')!.note({ section: 'Stack', content });
  await note('Node');
  await state.missions.startMission('m1');
  await note('Vite');
  expect(['- Node', '- Vite'].map((line) => state.memory.knownTo('m1')?.has(line))).toEqual([true, false]);
});

test('a start that cannot succeed fails the mission with the reason', async () => {
  const summaryOf = async (mission: Partial<Mission>, prepare?: (made: ReturnType<typeof maestroState>) => void) => {
    const made = maestroState({ missions: [aMission(mission)] });
    prepare?.(made);
    expect(await made.state.missions.startMission('m1')).toMatchObject({ status: 'failed', finishedAt: null });
    expect(made.snapshot.panes).toEqual([]);
    expect(made.pushed('mission:update')).toHaveLength(2);
    return made.snapshot.missions[0]?.summary;
  };
  expect(await summaryOf({ workspaceId: 'gone' })).toBe('Workspace da missão não existe mais.');
  expect(await summaryOf({ maestro: 'codex' })).toBe('Maestro backend "codex" is not available.');
  const notReady = (reason?: string) => (made: ReturnType<typeof maestroState>) =>
    void (made.maestro.detection = { installed: true, ready: false, ...(reason ? { reason } : {}) });
  expect(await summaryOf({}, notReady('Log in first.'))).toBe('Log in first.');
  expect(await summaryOf({}, notReady())).toBe('Maestro indisponível.');

  const { state, snapshot } = testState({ missions: [aMission()], workspaces: [aWorkspace()] });
  await state.missions.startMission('m1');
  expect(snapshot.missions[0]?.summary).toBe('Orquestração não inicializada.');

  const moved = testState({ missions: [aMission()], workspaces: [aWorkspace()] }, { exists: async () => false });
  expect((await moved.state.missions.startMission('m1')).summary).toContain('/project não existe');
});

test('a maestro killed from outside is replaced three times, then the mission fails', async () => {
  const mission = aMission({ status: 'draft' });
  const executor = aPane({ id: 'p1', missionId: 'm1', status: 'thinking' });
  const { state, snapshot, maestro, pushed, echo } = maestroState({
    missions: [mission],
    panes: [executor],
    tasks: [aTask({ status: 'running', assignedPaneId: 'p1' }), aTask({ id: 't2', status: 'failed', order: 1 })],
  });
  await state.missions.startMission('m1');
  for (let kill = 1; kill <= 3; kill++) {
    await maestro.run.exit(137);
    await expect.poll(() => maestro.runs).toHaveLength(kill + 1);
    await expect.poll(() => mission.status).toBe('running');
  }
  expect(maestro.run.options).toMatchObject({
    resuming: true,
    brief: expect.stringMatching(/exit code 137[^]*● pane p1[^]*○ running: t1[^]*○ pending: t2/),
  });
  expect(snapshot.panes.filter(({ engine }) => engine === 'maestro')).toHaveLength(1);

  await maestro.run.exit(137);
  expect(mission).toMatchObject({
    status: 'failed',
    summary: 'Maestro exited without finishing the mission (exit code 137).',
  });
  expect(maestro.runs).toHaveLength(4);
  expect(echo.statuses.at(-1)).toBe('error');
  expect(notices(pushed)).toEqual([
    ...Array(3).fill(
      'warn: O processo do maestro foi encerrado por fora (código 137). Retomando a missão automaticamente.',
    ),
    'error: O maestro encerrou sem finalizar a missão (código 137).',
  ]);
});

test('a maestro that gives up leaves the last line of its pane as the reason', async () => {
  const mission = aMission({ status: 'draft' });
  const { state, maestro } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  for (const text of ['Reading\r\n\u001b[31mThe key was refused.\u001b[0m\r\n', '', '\n'])
    maestro.run.options.onOutput(JSON.stringify({ text, usage: null }));
  await maestro.run.exit(1);
  expect(mission.summary).toBe('Maestro exited without finishing the mission (exit code 1). “The key was refused.”');
});

test('a maestro is replaced only so often', () => {
  expect(respawnTimes([1, 2, 3], MAESTRO_RESPAWN_WINDOW_MS)).toBeNull();
  expect(respawnTimes([1, 2, 3], MAESTRO_RESPAWN_WINDOW_MS + 1)).toEqual([2, 3, MAESTRO_RESPAWN_WINDOW_MS + 1]);
});

test('an automatic resume that fails is told to the user', async () => {
  const mission = aMission();
  const { state, maestro, pushed } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.spyOn(maestro, 'configure').mockRejectedValue(new Error('No space left'));
  await maestro.run.exit(143);
  await expect.poll(() => notices(pushed)).toHaveLength(2);
  expect(mission).toMatchObject({ status: 'failed', summary: 'No space left' });
  expect(notices(pushed)[1]).toBe('error: Não foi possível retomar o maestro da missão: No space left');
});

test.each([0, 144])('a maestro that ends by itself with code %s fails its open mission', async (code) => {
  const mission = aMission();
  const { state, maestro } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  await maestro.run.exit(code, false);
  expect(mission).toMatchObject({ status: 'failed', finishedAt: expect.any(Number) });
  expect(maestro.runs).toHaveLength(1);
});

test('the end of a maestro that the app has stopped changes no mission', async () => {
  const mission = aMission();
  const { state, maestro, pushed, echo } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  const [first] = maestro.runs;
  state.missions.pauseMission('m1');
  expect(first?.isStopped).toBe(true);
  await first?.exit(143);
  expect(mission.status).toBe('paused');
  expect(echo.statuses).toEqual(['idle']); // it has not failed

  // A fresh start while the old process is still ending, as at a recycle.
  await state.missions.startMission('m1');
  const second = maestro.run;
  state.maestros.stopMaestro('m1');
  await state.maestros.runMaestroMission(mission, 'Go on', true);
  await second.exit(143);
  expect(mission.status).toBe('planning');
  expect(state.maestros.liveMaestro('m1')).toBe(maestro.run);
  expect(echo.statuses).toEqual(['idle']);
  expect(pushed('user:notify')).toEqual([]);
});

test('quitting leaves running missions as they are, and starts nothing more', async () => {
  const missions = [aMission(), aMission({ id: 'm2' })];
  const { state, maestro, repo, pushed } = maestroState({ missions });
  await state.missions.startMission('m1');
  await state.missions.startMission('m2');
  state.tasks.setMissionPlan('m1', ['One']);
  for (const run of maestro.runs) run.stop = () => void run.exit(143);
  await state.shutdown();
  expect(repo.stored.missions.map(({ status }) => status)).toEqual(['running', 'planning']);
  expect(pushed('user:notify')).toEqual([]);
  await state.missions.startMission('m2');
  expect(maestro.runs).toHaveLength(2);

  const next = maestroState(repo.stored);
  expect(next.snapshot.missions.map(({ status }) => status)).toEqual(['paused', 'paused']);
  await next.state.missions.resumeMission('m1');
  expect(next.maestro.run.options.brief).toMatch(
    /MISSION RESUME — the previous process was interrupted\.\n[^]*○ pending: .* — One/,
  );
});

test('a pause during the start ends the new process at once', async () => {
  const mission = aMission();
  const { state, maestro } = maestroState({ missions: [mission] });
  const { promise, resolve } = Promise.withResolvers<void>();
  maestro.gate = promise;
  const started = state.missions.startMission('m1');
  await expect.poll(() => maestro.gate === undefined).toBe(true);
  state.missions.pauseMission('m1');
  resolve();
  expect((await started).status).toBe('paused');
  expect(maestro.run.isStopped).toBe(true);
  expect(state.maestros.liveMaestro('m1')).toBeNull();
});

test('a pause holds also while a resume still looks for the CLIs', async () => {
  const { state, maestro } = maestroState({ missions: [aMission({ status: 'failed' })] });
  const resumed = state.missions.resumeMission('m1');
  state.missions.pauseMission('m1');
  expect((await resumed).status).toBe('paused');
  expect(maestro.runs).toEqual([]);
  expect((await state.missions.resumeMission('m1')).status).toBe('planning');
});

test('of two starts that overlap the newer one leads', async () => {
  const { state, maestro } = maestroState({ missions: [aMission()] });
  const { promise, resolve } = Promise.withResolvers<void>();
  maestro.gate = promise;
  const slow = state.missions.startMission('m1');
  await expect.poll(() => maestro.gate === undefined).toBe(true);
  await state.missions.startMission('m1');
  const leader = maestro.run;
  resolve();
  await slow;
  expect(state.maestros.liveMaestro('m1')).toBe(leader);
  expect(leader.isStopped).toBe(false);
  expect(maestro.run.isStopped).toBe(true);
});

test.each([
  ['the first one publishes its plan meanwhile', false],
  ['it fails', true],
])('a second start leaves no maestro whose end nobody would notice, when %s', async (_, fails) => {
  const { state, maestro } = maestroState({ missions: [aMission()] });
  await state.missions.startMission('m1');
  const first = maestro.run;
  if (fails) vi.spyOn(maestro, 'configure').mockRejectedValue(new Error('No space left'));
  const second = state.missions.startMission('m1');
  if (!fails) state.tasks.setMissionPlan('m1', ['One']);
  expect(await second).toMatchObject(fails ? { status: 'failed', summary: 'No space left' } : { status: 'running' });
  expect(first.isStopped).toBe(true);
  expect(state.maestros.liveMaestro('m1')).toBe(fails ? null : maestro.runs[1]);
});

test('the failure of an automatic resume that the user has paused leaves the mission paused', async () => {
  const mission = aMission();
  const { state, maestro } = maestroState({ missions: [mission] });
  await state.missions.startMission('m1');
  const logged = Promise.withResolvers<unknown>();
  vi.spyOn(console, 'error').mockImplementation(logged.resolve);
  vi.spyOn(maestro, 'configure').mockImplementation(async () => {
    state.missions.pauseMission('m1');
    throw new Error('No space left');
  });
  await maestro.run.exit(143);
  await logged.promise;
  expect(mission.status).toBe('paused');
});

test('the raw output goes to the file that was asked for', async () => {
  const file = path.join(tmpdir(), `maestro-log-${process.pid}`);
  vi.stubEnv('EVU_MAESTRO_LOG', file);
  const { state, maestro } = maestroState({ missions: [aMission()] });
  await state.missions.startMission('m1');
  vi.unstubAllEnvs();
  const chunk = JSON.stringify({ text: 'Hello', usage: null });
  maestro.run.options.onOutput(chunk);
  await maestro.run.exit(0);
  await expect.poll(() => readFile(file, 'utf8')).toBe(chunk);
  await rm(file);
});
