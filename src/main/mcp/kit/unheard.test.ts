import { expect, test, vi } from 'vitest';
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
