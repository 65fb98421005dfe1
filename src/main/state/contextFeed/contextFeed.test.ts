import { emptyMetrics } from '@halvek/shared/domain/pane';
import { describe, expect, test, vi } from 'vitest';
import { aCard, aColumn, aMission, aPane, aWorkspace, testState } from '../testing.ts';
import type { ContextEnginePort } from './ports.ts';

type Recycle = ContextEnginePort['recycle'];

const setUp = () => {
  const started = testState({
    workspaces: [aWorkspace()],
    missions: [aMission({ worktree: 'mission/a b', usd: 2 })],
    boardColumns: [aColumn({ title: 'QA' })],
    boardCards: [aCard({ assigneePaneId: 'p1' }), aCard({ id: 'card2' })],
    panes: [aPane({ missionId: 'm1', model: 'x' })],
  });
  const { state, snapshot } = started;
  snapshot.missions[0]!.status = 'running';
  snapshot.panes[0]!.metrics.contextTokens = 5;
  snapshot.panes.push(
    aPane({
      id: 'lead',
      missionId: 'm1',
      engine: 'maestro',
      metrics: { ...emptyMetrics(), contextTokens: 90, outputTokens: 4 },
    }),
  );
  return { ...started, state };
};

test('the live view names files as the agents of the worktree would', async () => {
  const { state, snapshot } = setUp();
  const use = (tool: string, detail: string) =>
    state.panes.onPaneEvent({ type: 'tool_use', paneId: 'p1', tool, detail });
  use('Edit', '/project-worktrees/mission-a-b/src/a.ts');
  use('Read', '/project/b.ts');
  use('Bash', 'ls');
  use('Write', '/project-worktrees/mission-a-b/very/lo…');
  expect(await state.contextFeed.contextLive('m1')).toMatchObject({
    workspacePath: '/project',
    worktree: '/project-worktrees/mission-a-b',
    branch: 'mission/a b',
    boardColumns: [{ id: 'col1', title: 'QA', role: 'qa_test' }],
    cards: [{ id: 'card1' }, { id: 'card2' }],
    livePanes: [
      {
        paneId: 'p1',
        cardIds: ['card1'],
        contextTokens: 5,
        filesTouched: ['src/a.ts', '/project/b.ts'],
        pendingPrompt: false,
      },
    ],
    maestro: { paneId: 'lead', contextTokens: 90, outputTokens: 4 },
    missionUsd: 2,
  });

  state.panes.findPane('p1')!.status = 'idle';
  snapshot.boardCards[0]!.assigneePaneId = null;
  expect((await state.contextFeed.contextLive('m1')).livePanes).toMatchObject([{ filesTouched: [] }]);
  state.panes.findPane('p1')!.byPerson = true; // who may be reading what it has just changed
  expect((await state.contextFeed.contextLive('m1')).livePanes[0]!.filesTouched).not.toEqual([]);
  snapshot.boardCards[0]!.assigneePaneId = 'p1';

  snapshot.workspaces = [];
  expect(await state.contextFeed.contextLive('m1')).toMatchObject({
    workspacePath: '',
    worktree: null,
    livePanes: [{ filesTouched: ['/project-worktrees/mission-a-b/src/a.ts', '/project/b.ts'] }],
  });
  await expect(state.contextFeed.contextLive('gone')).rejects.toThrow('Mission "gone" does not exist.');
});

describe('a maestro with a full context', () => {
  const withEngine = () => {
    const started = setUp();
    const { state, snapshot } = started;
    const recycle = {
      canRecycle: vi.fn<Recycle['canRecycle']>(() => ({ ok: true })),
      brief: vi.fn<Recycle['brief']>((_live, resumeText) => ({ text: `BRIEF ${resumeText}`, tokens: 3 })),
      record: vi.fn<Recycle['record']>(),
    };
    state.attachContextEngine({ settings: { maestroContextLimit: null }, recycle } as never);
    const stop = vi.spyOn(state.maestros, 'stopMaestro').mockImplementation(() => {});
    vi.spyOn(state.missions, 'resumeContext').mockReturnValue('board');
    const run = vi.spyOn(state.maestros, 'runMaestroMission').mockImplementation(async (mission) => mission);
    return { ...started, mission: snapshot.missions[0]!, recycle, stop, run };
  };

  test('is replaced by one that reads where the work stands', async () => {
    const { state, mission, recycle, stop, run, pushed } = withEngine();
    expect(await state.contextFeed.recycleMaestro('m1', 'full')).toEqual({ ok: true, briefTokens: 3 });
    expect(stop).toHaveBeenCalledBefore(run);
    expect(run).toHaveBeenCalledWith(mission, 'BRIEF board', true);
    expect(recycle.record).toHaveBeenCalledWith(
      expect.objectContaining({ contextTokens: 90, limit: 90, briefTokens: 3, outcome: 'restarted', reason: 'full' }),
    );

    run.mockImplementation(async () => Object.assign(mission, { status: 'failed', summary: 'No login.' }));
    await state.contextFeed.recycleMaestro('m1');
    expect(pushed('user:notify')).toMatchObject([{ level: 'error', message: expect.stringContaining('No login.') }]);
  });

  test('goes on while a pane waits for its answer', async () => {
    const { state, panes, recycle, stop } = withEngine();
    panes.prompts.set('p1', { question: 'Sure?', choices: [], kind: 'text' } as never);
    const answer = await state.contextFeed.recycleMaestro('m1');
    expect(answer).toMatchObject({ ok: false, code: 'PANE_WAITING' });
    expect(recycle.record).toHaveBeenCalledWith(expect.objectContaining({ outcome: 'refused', briefText: '' }));
    expect(stop).not.toHaveBeenCalled();
  });

  test("is replaced also while the person's own agent asks them something", async () => {
    const { state, snapshot, panes } = withEngine();
    snapshot.panes.push(aPane({ id: 'own', missionId: 'm1', byPerson: true }));
    panes.prompts.set('own', { kind: 'confirm', question: 'Delete it?', choices: ['yes', 'no'] });
    expect(await state.contextFeed.recycleMaestro('m1')).toMatchObject({ ok: true });
  });

  test('pauses its mission, once, when it was replaced too often', async () => {
    const { state, mission, recycle, run, pushed } = withEngine();
    recycle.canRecycle.mockReturnValue({ ok: false, code: 'MISSION_PAUSED', message: 'Too often.' });
    for (let n = 0; n < 2; n++) {
      expect(await state.contextFeed.recycleMaestro('m1')).toEqual({
        ok: false,
        code: 'MISSION_PAUSED',
        message: 'Too often.',
      });
    }
    expect(mission.status).toBe('paused');
    expect(pushed('user:notify')).toEqual([
      { message: 'Mission "Mission" paused: Too often.', level: 'error', missionId: 'm1' },
    ]);
    expect(recycle.record.mock.calls.map(([{ outcome }]) => outcome)).toEqual(['paused', 'paused']);
    expect(run).not.toHaveBeenCalled();
  });

  test.each(['paused', 'aborted'] as const)('stays away from a mission that was %s meanwhile', async (status) => {
    const { state, mission, recycle, run } = withEngine();
    const stop = () => (status === 'paused' ? state.missions.pauseMission('m1') : state.missions.abortMission('m1'));
    const yielding = state.contextFeed.recycleMaestro('m1');
    await stop();
    expect(await yielding).toMatchObject({ ok: false, code: 'MISSION_PAUSED' });

    recycle.canRecycle.mockReturnValue({ ok: false, code: 'MISSION_PAUSED', message: 'Too often.' });
    await state.contextFeed.recycleMaestro('m1');
    expect(mission.status).toBe(status);
    expect(run).not.toHaveBeenCalled();
  });

  test('needs the engine', async () => {
    const { state } = setUp();
    expect(await state.contextFeed.recycleMaestro('gone')).toMatchObject({ ok: false, code: 'NO_MISSION' });
    await expect(state.contextFeed.recycleMaestro('m1')).rejects.toThrow('no context engine attached');
  });
});
