import { expect, test, vi } from 'vitest';
import { aMission, testState } from './testing.ts';

test('plug-ins hear of each end, and an observer that fails costs nobody anything', () => {
  const { state } = testState({ missions: [aMission({ id: 'byApp' }), aMission({ id: 'byMaestro' })] });
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const onMissionFinished = vi.fn<() => void>();
  const fail = () => {
    throw new Error('The disk is full.');
  };
  state.contextEngine = { hooks: { onMissionFinished: fail } } as never;
  state.evidence = { onMissionFinished } as never;
  const heard: unknown[] = [];
  state.pluginHost.onPluginEvent((event) => heard.push(event));

  state.missions.finishMission('byApp');
  state.missions.finishMissionWithSummary('byMaestro', 'All is delivered.');
  expect(heard).toMatchObject([
    { type: 'mission.finished', mission: { id: 'byApp' }, status: 'done' },
    { type: 'mission.finished', mission: { id: 'byMaestro' }, status: 'done', summary: 'All is delivered.' },
  ]);
  expect(onMissionFinished.mock.calls).toEqual([
    ['byApp', 'done', false],
    ['byMaestro', 'done', false],
  ]);
  expect(log).toHaveBeenCalledTimes(2);
});
