import { expect, test } from 'vitest';
import type { AppState } from '../../state/index.ts';
import { wireMachineMemory } from './machineMemory.ts';

const pane = (id: string, missionId: string) => ({
  id,
  label: `pane-${id}`,
  missionId,
  status: 'idle',
  closedAt: null,
});

test('a mission hears of it through its maestro, and the governor learns from living panes', async () => {
  const inbox: { missionId: string; paneId: string }[] = [];
  const panes = [
    { ...pane('p', 'A'), engine: 'real', adapter: 'shell' },
    { ...pane('m', 'A'), engine: 'maestro', adapter: 'claude' },
  ];
  const state = {
    get: () => ({ panes }),
    panes: { paneSilentMs: () => null },
    inbox: { inboxPush: (entry: (typeof inbox)[0]) => inbox.push(entry) },
    attachMemoryGovernor() {},
  } as unknown as AppState;
  const pushed: string[] = [];
  const watch = (env: NodeJS.ProcessEnv) =>
    wireMachineMemory({
      state,
      broadcast: (channel) => void pushed.push(channel),
      panes: { panePids: () => [{ paneId: 'p', pid: process.pid }] },
      env,
    });

  expect(watch({ EVU_MEMORY_PRESSURE_MONITOR: '0' }).monitor).toBeNull();

  const { governor, monitor } = watch({ EVU_MEMORY_TIGHT_PCT: '0.999999', EVU_MEMORY_CRITICAL_PCT: '0.000001' });
  for (let sample = 0; sample < 3; sample++) {
    panes[0]!.status = 'thinking';
    await monitor!.sample();
  }
  monitor!.dispose();
  expect(pushed).toEqual(Array(3).fill('memory:pressure'));
  expect(inbox).toEqual([expect.objectContaining({ missionId: 'A', paneId: 'm', status: 'progress' })]);
  expect((await governor.admit({ adapter: 'shell', model: null, paneKind: 'shell' })).basis).toBe('measured');
});
