import { expect, onTestFinished, test, vi } from 'vitest';
import { aMission, testTools } from '../mcp/kit/testing.ts';
import { desktopTools } from '../mcp/tools/desktop.ts';
import { DesktopError } from './contract.ts';
import { FakeDesktopDriver } from './drivers/fake.ts';
import { DesktopControlService } from './service.ts';

/** A maestro at a desktop with the windows "notes", which is in front, and "calc". */
const setUp = () => {
  const driver = Object.assign(new FakeDesktopDriver(), { typingPiece: 2, screenshot: async () => {} });
  const service = new DesktopControlService(driver);
  const { call, state } = testTools(desktopTools, { missions: [aMission()] }, { desktop: () => service });
  const mission = state.missions.requireMission('m1');
  mission.status = 'running'; // it is paused after a start of the app
  const click = (at = {}) => call('desktop_click', { x: 1, y: 1, ...at });
  const type = () => call('desktop_type', { text: 'abcd' });
  const did = (action: string) => driver.actions.filter((entry) => entry.action === action);
  return { driver, mission, call, click, type, did };
};

test('a click is one with the left button, at a point of the screen; without a desktop, the maestro is told', async () => {
  const { call, click, did } = setUp();
  await call('desktop_windows');
  await click({ y: 2 });
  expect(did('click')).toMatchObject([{ x: 1, y: 2, button: 'left', double: false }]);
  await expect(click({ x: -1 })).rejects.toThrow('>=0');
  expect(await testTools(desktopTools).call('desktop_windows')).toMatchObject({ code: 'NO_DESKTOP' });
});

test('keys go only into the window that the maestro has turned to, or found in front', async () => {
  const { driver, call, click, type, did } = setUp();
  expect(await type()).toMatchObject({ code: 'OTHER_WINDOW' }); // it knows of none
  expect(await call('desktop_window_activate', { target: 'Calc' })).toEqual({ ok: true });
  expect([await type(), await call('desktop_press', { combo: 'super' })]).toEqual([{ ok: true }, { ok: true }]);
  await driver.activateWindow('notes'); // by that key, or by the person
  expect(await click()).toMatchObject({ code: 'OTHER_WINDOW' });
  for (const _ of ['first', 'again']) {
    expect(await call('desktop_press', { combo: 'delete' })).toMatchObject({
      message: expect.stringMatching(/^The window notes is in front, .* call desktop_windows first/),
    });
  }
  expect(await call('desktop_windows')).toMatchObject({ front: 'notes' });
  expect(await type()).toEqual({ ok: true });
  expect(await click({ x: 100, y: 40 })).toEqual({ ok: true }); // opens another window
  expect(await type()).toMatchObject({ code: 'OTHER_WINDOW' }); // the person may have opened it since the picture was taken
  expect([did('press').length, did('click').length]).toEqual([1, 1]);
});

test('a point of a picture is clicked only while the window is in front that was there, or that the maestro turned to', async () => {
  const { driver, call, click, did } = setUp();
  expect(await click()).toMatchObject({ code: 'OTHER_WINDOW' }); // it has seen nothing since the app's start
  await call('desktop_screenshot');
  expect(await click()).toEqual({ ok: true });
  await driver.activateWindow('calc');
  await call('desktop_windows'); // tells no places
  expect(await click()).toMatchObject({ code: 'OTHER_WINDOW' });
  await call('desktop_window_activate', { target: 'notes' });
  expect(await click()).toEqual({ ok: true });
  expect(did('click')).toHaveLength(2);
});

test('a click and a change of window wait for the person, and are not made in a mission that they stop meanwhile', async () => {
  const { driver, mission, call, click, type, did } = setUp();
  await call('desktop_windows');
  let looks = 0;
  Object.assign(driver, { typedAt: async () => (looks++ % 2 === 0 ? Date.now() - 2990 : 0) });
  expect(await click()).toMatchObject({ message: expect.stringContaining('look again') });
  expect(await call('desktop_window_activate', { target: 'calc' })).toEqual({ ok: true });
  expect(looks).toBe(4);
  const turn = driver.activateWindow.bind(driver);
  driver.activateWindow = async () => {
    driver.activateWindow = turn;
    throw new DesktopError('PERSON_TYPES', 'They went on after the last look.');
  };
  expect(await call('desktop_window_activate', { target: 'notes' })).toEqual({ ok: true });
  Object.assign(driver, { typedAt: async () => ((mission.status = 'paused'), 0) });
  expect(await click()).toMatchObject({ code: 'MISSION_PAUSED' });
  mission.status = 'running';
  Object.assign(driver, { typedAt: async () => 0 });
  const send = driver.type.bind(driver);
  driver.type = (text) => send(text).finally(() => (mission.status = 'paused'));
  expect(await type()).toMatchObject({ code: 'MISSION_PAUSED', message: expect.stringContaining('2 of 4') });
  expect(did('click')).toEqual([]);
});

test("the maestro is told once of each time that the person's letters may have got into its text", async () => {
  const { driver, call, type, did } = setUp();
  const theirs = { ok: false, message: expect.stringContaining('letters of theirs') };
  let typedAt = Date.now() - 3000; // elsewhere
  Object.assign(driver, { typedAt: async () => typedAt });
  await call('desktop_window_activate', { target: 'calc' });
  expect(await type()).toEqual({ ok: true });
  typedAt = Date.now() - 2990;
  await driver.activateWindow('notes');
  await call('desktop_window_activate', { target: 'calc' });
  expect(await type()).toEqual({ ok: true });

  const send = driver.type.bind(driver);
  driver.type = (text) => send(text).finally(() => (typedAt = Date.now() + 1));
  expect(await type()).toMatchObject({ ...theirs, message: expect.stringContaining('after 2 of 4') });
  typedAt -= 3000;
  driver.type = (text) => send(text).finally(() => ((typedAt = Date.now() + 1), driver.activateWindow('notes')));
  const turned = { ...theirs, code: 'OTHER_WINDOW' }; // the person, with letters on the way
  expect(await type()).toMatchObject(turned);
  driver.type = send;
  typedAt = Date.now() + 1;
  expect(await type()).toMatchObject(turned);
  typedAt -= 3000;
  await call('desktop_window_activate', { target: 'calc' });
  expect(await type()).toEqual({ ok: true });
  const { length } = did('type');
  vi.useFakeTimers({ now: Date.now() + 10_000, toFake: ['Date'] });
  onTestFinished(() => void vi.useRealTimers());
  typedAt = Date.now() - 3000; // into the window that the maestro has left in front
  await call('desktop_windows');
  expect(await call('desktop_press', { combo: 'enter' })).toMatchObject(theirs);
  expect([did('type').length, did('press')]).toEqual([length, []]);
  expect(await call('desktop_press', { combo: 'enter' })).toEqual({ ok: true });

  const goOn = () => {
    typedAt = Date.now() + 1;
    vi.setSystemTime(Date.now() + 10_000);
  };
  const turn = driver.activateWindow.bind(driver);
  await turn('notes');
  driver.activateWindow = (id) => turn(id).then(goOn);
  await call('desktop_window_activate', { target: 'calc' });
  expect(await type()).toMatchObject(theirs);
  Object.assign(driver, { awaitField: async () => goOn() }); // a program takes seconds to start
  expect(await type()).toMatchObject({ ...theirs, message: expect.stringContaining('after 0 of 4') });
  expect(did('type')).toHaveLength(length);
});

test.each([
  ['desktop_click', { x: 1, y: 1 }, 'click', 'prepareInput'], // the desktop's dialog is open
  ['desktop_click', { x: 1, y: 1 }, 'click', 'activeWindow'],
  ['desktop_move', { x: 1, y: 1 }, 'move', 'prepareInput'],
  ['desktop_scroll', { dy: 1 }, 'scroll', 'prepareInput'],
  ['desktop_type', { text: 'a' }, 'type', 'prepareInput'],
  ['desktop_press', { combo: 'enter' }, 'press', 'prepareInput'],
  ['desktop_window_activate', { target: 'calc' }, 'activate', 'typedAt'],
] as const)('%s with %j does not %s when its agent gives up during %s', async (tool, args, action, wait) => {
  const { driver, call, did } = setUp();
  await call('desktop_windows');
  expect(await call(tool, args)).toEqual({ ok: true });
  await call('desktop_windows');
  const caller = new AbortController();
  const before = (await driver.activeWindow())!;
  Object.assign(driver, { [wait]: async () => (caller.abort(), wait === 'activeWindow' ? before : 0) });
  expect(await call(tool, args, { missionId: 'm1', signal: caller.signal })).toMatchObject({ ok: false });
  expect(did(action)).toHaveLength(1);
});

test('a look at the desktop that nobody waits for any more is none', async () => {
  const { driver, call, click, type, did } = setUp();
  await call('desktop_screenshot');
  await call('desktop_windows');
  await driver.activateWindow('calc');
  const given = { missionId: 'm1', signal: AbortSignal.abort() };
  await call('desktop_screenshot', {}, given);
  await call('desktop_windows', {}, given);
  expect([await type(), await click()]).toMatchObject([{ code: 'OTHER_WINDOW' }, { code: 'OTHER_WINDOW' }]);
  expect(did('click')).toEqual([]);
});
