import { emptyMetrics } from '@halvek/shared/domain/pane';
import { expect, test } from 'vitest';
import { viewOn } from '../../panes/agentScreen.ts';
import { detectUsageLimit } from '../../panes/detect.ts';
import { maestroState } from '../maestro/fakeMaestro.ts';
import { aMission, aPane, testState } from '../testing.ts';

test('a mission stops exactly at its ceiling, and late spend is still counted', async () => {
  const { state, snapshot, panes, pushed } = testState({
    missions: [aMission({ status: 'running', maxUsd: 1 })],
    panes: [
      aPane({ id: 'busy', missionId: 'm1' }),
      aPane({ id: 'free', missionId: 'm1' }),
      aPane({ id: 'asks', missionId: 'm1' }),
      aPane({ id: 'covered', missionId: 'm1' }),
      aPane({ id: 'limited', missionId: 'm1' }),
      aPane({ id: 'shell', missionId: 'm1', adapter: 'shell' }),
      aPane({ id: 'elsewhere', status: 'thinking' }),
    ],
  });
  // A start pauses what was running, and has no busy panes.
  snapshot.missions[0]!.status = 'running';
  snapshot.panes[0]!.status = 'thinking';
  snapshot.panes[1]!.status = 'idle'; // a prompt may be on its way to it
  for (const pane of snapshot.panes.slice(2, 5)) pane.status = 'waiting_for_input';
  for (const paneId of ['asks', 'busy']) {
    panes.prompts.set(paneId, { kind: 'confirm', question: 'Go on?', choices: ['yes', 'no'] }); // "busy" goes on
  }
  panes.prompts.set('covered', viewOn(['Showing detailed transcript'])); // it may work below
  panes.prompts.set('limited', detectUsageLimit(["You've hit your 5-hour limit · resets 5pm"])!); // it goes on then
  snapshot.panes[5]!.status = 'idle';
  const spend = (paneId: string, usd: number) =>
    state.panes.onPaneEvent({ type: 'metrics', paneId, metrics: { ...emptyMetrics(), usd } });

  spend('busy', 0.4999);
  spend('free', 0.5);
  expect(snapshot.missions[0]).toMatchObject({ usd: 0.9999, status: 'running' });
  spend('busy', 0.5);
  expect(snapshot.missions[0]).toMatchObject({
    usd: 1,
    status: 'aborted',
    summary: 'orçamento excedido',
    abortedByBudget: true,
  });
  spend('busy', 0.7);
  expect(snapshot.missions[0]).toMatchObject({ usd: 1.2, status: 'aborted' });
  expect(pushed('user:notify')).toMatchObject([{ missionId: 'm1', message: expect.stringContaining('Budget cap') }]);
  await Promise.resolve();
  expect(panes.interrupted).toEqual(['busy', 'free', 'covered', 'limited']);
  expect(snapshot.panes).toHaveLength(7);
});

test.each([
  ['pauseMission', []],
  ['abortMission', ['p1']],
] as const)('%s interrupts %j, and keeps the panes', async (end, interrupted) => {
  const { state, snapshot, panes } = testState({ missions: [aMission()], panes: [aPane({ missionId: 'm1' })] });
  snapshot.panes[0]!.status = 'thinking';
  await state.missions[end]('m1');
  expect(panes.interrupted).toEqual(interrupted);
  expect(panes.closed).toEqual([]);
});

test("the ceiling also stops the person's own agent, which spends; an abort leaves it alone, and both their server", async () => {
  const halted = async (abortedByBudget: boolean) => {
    const { state, snapshot, panes } = testState({
      missions: [aMission()],
      panes: [
        aPane({ id: 'executor', missionId: 'm1' }),
        aPane({ id: 'own', missionId: 'm1', byPerson: true }),
        aPane({ id: 'server', missionId: 'm1', byPerson: true, adapter: 'shell' }),
      ],
    });
    for (const pane of snapshot.panes) pane.status = 'thinking';
    await state.missions.abortMission('m1', 'Stop', abortedByBudget);
    return panes.interrupted;
  };
  expect(await halted(true)).toEqual(['executor', 'own']);
  expect(await halted(false)).toEqual(['executor']);
});

test("an abort stops what the maestro has begun in a pane of the person's own, as they had asked", async () => {
  const { state, snapshot, panes } = testState({ missions: [aMission()], panes: [aPane({ id: 'lent' })] });
  snapshot.panes[0]!.status = 'thinking';
  state.maestros.news.works(snapshot.panes[0]!, 'm1');
  await state.missions.abortMission('m1');
  expect(panes.interrupted).toEqual(['lent']);
});

test('a maestro whose pane the person has closed still spends from its budget', async () => {
  const { state, snapshot, maestro } = maestroState({ missions: [aMission({ maxUsd: 1 })] });
  await state.missions.startMission('m1');
  await state.panes.closePane(snapshot.panes[0]!.id);
  const spend = (input: number) => {
    const usage = { input, output: 0, cacheRead: 0, cacheWrite: 0, model: 'claude-sonnet-5' };
    maestro.run.options.onOutput(JSON.stringify({ text: '', usage }));
  };
  spend(1000);
  spend(1000);
  expect(snapshot.missions[0]).toMatchObject({ inputTokens: 2000, status: 'planning' });
  expect(snapshot.closedPanes).toMatchObject([{ engine: 'maestro', metrics: { inputTokens: 2000, requests: 2 } }]);
  spend(1e6);
  expect(snapshot.missions[0]).toMatchObject({ status: 'aborted', abortedByBudget: true });
});

test('the requests of a maestro add up, and are saved', async () => {
  const { state, snapshot, repo, pushed } = testState({
    missions: [aMission()],
    panes: [aPane({ missionId: 'm1', model: 'claude-sonnet-5' })],
  });
  state.costs.applyMaestroUsage('p1', { input: 1000, output: 0, cacheRead: 500, cacheWrite: 0 });
  state.costs.applyMaestroUsage('p1', { input: 1000, output: 100, cacheRead: 0, cacheWrite: 0 });
  const { metrics } = snapshot.panes[0]!;
  expect(metrics).toMatchObject({ inputTokens: 2000, turns: 2, requests: 2, contextTokens: 1000, contextPeak: 1500 });
  expect(snapshot.missions[0]).toMatchObject({ inputTokens: 2000, usd: metrics.usd });
  expect(pushed('pane:event').at(-1)).toEqual({ type: 'metrics', paneId: 'p1', metrics });
  await state.shutdown();
  expect(repo.saves[0]).toEqual(
    new Map<string, unknown>([
      ['panes', 'all'],
      ['meta', 'all'],
      ['missions', new Set(['m1'])],
    ]),
  );
});
