import { expect, test, vi } from 'vitest';
import { aMission, testState } from '../testing.ts';

test('a quit saves first what is waiting, ends everything in order, and saves all of it though steps fail', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { state, repo, panes } = testState({ missions: [aMission()] });
  const steps: string[] = [];
  const save = repo.save.bind(repo);
  repo.save = (snapshot, dirty = 'all') => {
    steps.push(dirty === 'all' ? 'save all' : `save ${[...dirty.keys()].toSorted().join()}`);
    save(snapshot, dirty);
  };
  const step = (name: string) => () => {
    steps.push(name);
    throw new Error(name);
  };
  state.watchdog = { stop: step('watchdog') } as unknown as typeof state.watchdog;
  state.missions.clearAllTimers = step('timers');
  state.maestros.stopAllMaestros = step('maestros');
  state.attachHalvekRealtime({ shutdown: step('voice') });
  state.attachHalvek({ onPaneClosed: () => {}, onWorkspaceClosed: () => {}, shutdown: step('assistant') });
  panes.closeAll = step('panes');

  state.persist('tasks');
  await Promise.all([state.shutdown(), state.shutdown()]);
  const ended = ['watchdog', 'timers', 'maestros', 'voice', 'assistant', 'panes'];
  expect(steps.slice(-8)).toEqual(['save meta,tasks', ...ended, 'save all']);
  vi.restoreAllMocks();
});
