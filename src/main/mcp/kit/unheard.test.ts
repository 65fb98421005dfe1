import { expect, onTestFinished, test, vi } from 'vitest';
import { paneTools } from '../tools/panes.ts';
import { userTools } from '../tools/user.ts';
import { aMission, aPane, testTools } from './testing.ts';
import type { WaitClock } from './waitClock.ts';

test.each([
  ['pane_wait', { paneId: 'dev' }, { status: 'starting' }],
  ['pane_wait_any', {}, { timedOut: false, ready: [] }],
  ['ask_user', { question: 'Close it?', closeMission: true }, { asked: false }],
  ['user_notify', { message: 'Half done' }, {}],
])('%s hands over at once what the user has written, and once', async (tool, args, expected) => {
  let time = 0;
  const unheard: string[] = [];
  const clock: WaitClock = {
    now: () => time,
    async sleep(ms) {
      time += ms;
      if (time >= 1200 && unheard.length === 0) unheard.push('Stop: allow strings too');
    },
  };
  const panes = [aPane({ id: 'dev', missionId: 'm1', status: 'starting' })];
  const { call, state, snapshot } = testTools((kit) => [...paneTools(kit, clock), ...userTools(kit)], {
    missions: [aMission()],
    panes,
  });
  vi.spyOn(state.maestros, 'hasUnheard').mockImplementation(() => unheard.length > 0);
  vi.spyOn(state.maestros, 'takeUnheard').mockImplementation(() => unheard.splice(0));

  if (!tool.startsWith('pane_')) unheard.push('Stop: allow strings too'); // it does not wait
  expect(await call(tool, args)).toMatchObject({
    ok: true,
    userMessages: ['[USER MESSAGE DURING MISSION] Stop: allow strings too'],
    ...expected,
  });
  expect(time).toBeLessThanOrEqual(1200);
  expect(snapshot.missions[0]!.closeAskedAt).toBeNull();
  expect(await call('user_notify', { message: 'Heard' })).toEqual({ ok: true });
});

test.each([
  ['pane_wait', { paneId: 'dev' }],
  ['pane_wait_any', {}],
])('%s ends when the user has settled what the merge waits for', async (tool, args) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const clock: WaitClock = { now: () => Date.now(), sleep: (ms) => vi.advanceTimersByTimeAsync(ms).then(() => {}) };
  const panes = [aPane({ id: 'dev', missionId: 'm1', status: 'thinking' })];
  const { call, state } = testTools((kit) => paneTools(kit, clock), { missions: [aMission()], panes });
  state.maestros.news.mergeWaits('m1', { isSettled: async () => true });
  const begunAt = Date.now();
  expect(await call(tool, args)).toMatchObject({ ok: true, appMessage: expect.stringContaining('git_merge') });
  expect(Date.now() - begunAt).toBeLessThan(5000);
});
