import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { OvixAnswers } from '../../ovix/protocol.ts';
import { FakeOvixRuntime } from '../../ovix/scripted/runtime.ts';
import { scenePayload } from '../bots/scene.ts';
import { FakeDesktopDriver } from '../drivers/fake.ts';
import { DesktopControlService } from '../service.ts';
import { runDesktopStepLoop, type StepCall } from './loop.ts';
import { elementSafetyOf } from './safety.ts';

beforeEach(() => void vi.stubEnv('EVU_DESKTOP_SETTLE_MS', '0'));
afterEach(() => void vi.unstubAllEnvs());

const yes = { type: 'noul', noul: 0.99 } as const;
const pick = (choice: string) =>
  ({ type: 'choice', choice, confidence: 0.99, probabilities: { [choice]: 0.99 } }) as const;
const clicks = (label: string) => ({ action_kind: pick('click'), reachable: yes, which_element: pick(label) });

/** In the default scene of the fake driver: "File" is 0, "New note" 1, "Delete note" 2. */
const setUp = (...turns: OvixAnswers[]) => {
  const driver = new FakeDesktopDriver();
  const ovix = new FakeOvixRuntime({ turns: turns.map((answers) => ({ answers })) });
  ovix.start();
  const asked = vi.spyOn(ovix, 'ask');
  const stop = new AbortController();
  const service = new DesktopControlService(driver);
  const call = {
    service,
    agent: service.agent('Ada', { refusal: () => null }),
    signal: stop.signal,
    isAllowed: () => true,
    report: vi.fn<StepCall['report']>(),
    show: scenePayload,
  };
  /** Something happens while the service thinks. */
  const meanwhile = (change: () => void) =>
    asked.mockImplementationOnce(async (ask) => {
      const { decision } = await ovix.askDetailed(ask);
      change();
      return decision;
    });
  return { driver, asked, stop, call, meanwhile, run: () => runDesktopStepLoop(call, ovix, { goal: 'Open a note' }) };
};

test('clicks and switches until the goal is met, and never tells of what is withheld', async () => {
  const switches = { action_kind: pick('activate_window'), window_fits: yes, which_window: pick('2') };
  const { driver, asked, call, run } = setUp(clicks('1'), switches, { goal_reached: yes });
  expect(await run()).toMatchObject({ ovix: 'on', stepCount: 2, stoppedBecause: 'goal_reached' });
  expect(driver.actions).toMatchObject([
    { action: 'click', hit: 'New note' },
    { action: 'activate', window: 'calc' },
  ]);
  expect(await call.agent.press('delete')).toMatchObject({ code: 'OTHER_WINDOW' }); // the bot was not told of the switch yet
  expect(call.report.mock.calls).toEqual([
    ['click', 'element #1', true, 'accepted'],
    ['activate', 'window #2', true, 'accepted'],
    ['step', '-', true, 'goal_reached'],
  ]);
  expect(JSON.stringify(asked.mock.calls)).not.toMatch(/Delete note|Body/);
  expect(asked.mock.calls[1]![0].state).toMatchObject({
    history: ['1. clicked 1 (button "New note") — the screen changed'],
  });
});

test.each(['Passwords', 'Halvek Evu'])('of the active window "%s" nothing is sent or clicked', async (title) => {
  const { driver, asked, run } = setUp(clicks('1'));
  driver.mutate(([notes]) => (notes!.title = title));
  await run();
  expect(asked.mock.calls[0]![0].state).toMatchObject({ active_window: null, elements: [] });
  expect(JSON.stringify(asked.mock.calls)).not.toMatch(new RegExp(`${title}|New note`));
  expect(driver.actions).toEqual([]);
});

type Scene = ReturnType<typeof setUp>;
test.each<[string, string, (it: Scene) => void]>([
  ['canceled', '', ({ stop }) => stop.abort()],
  ['switched_off', 'switched off', ({ call }) => (call.isAllowed = () => false)],
  ['refused_now', '(moved)', ({ driver }) => driver.mutate(([notes]) => (notes!.elements![1]!.x += 3))],
  ['refused_now', '(changed)', ({ driver }) => driver.mutate(([notes]) => (notes!.elements![1]!.name = 'Send'))],
  ['refused_now', '(window_changed)', ({ driver }) => driver.mutate(([notes]) => (notes!.title = 'Other'))],
  [
    'refused_now',
    '(user_is_typing)', // only since the controls were read again
    ({ driver }) => {
      const looks = [0];
      Object.assign(driver, { typedAt: async () => looks.pop() ?? Date.now() });
    },
  ],
])('a change during the ask ends it as %s %s, without a click', async (stoppedBecause, note, change) => {
  const scene = setUp(clicks('1'));
  scene.meanwhile(() => change(scene));
  const answer = await scene.run();
  expect(answer).toMatchObject({ stoppedBecause, stepCount: 0 });
  expect(answer.note ?? '').toContain(note);
  expect(scene.driver.actions).toEqual([]);
});

test.each([
  ['stuck', [clicks('0'), clicks('0'), clicks('0')], 2],
  ['gate_refused', [clicks('2')], 0],
  ['needs_typing', [{ action_kind: pick('type'), needs_typing: yes }], 0],
  ['blocked', [{ ...clicks('1'), is_blocked: yes }], 0],
])('it stops as %s', async (stoppedBecause, turns, count) => {
  const { driver, run } = setUp(...turns);
  expect(await run()).toMatchObject({ stoppedBecause, stepCount: count });
  expect(driver.actions).toHaveLength(count);
});

test('without the service nothing is done, and the bot is told', async () => {
  const { call } = setUp();
  const answer = await runDesktopStepLoop(call, null, { goal: 'Open a note' });
  expect(answer).toMatchObject({
    ovix: 'off',
    stoppedBecause: 'no_decision',
    next: expect.stringContaining('not available'),
  });
});

test.each<[object, string | null]>([
  ...['Send', 'Q u i t', 'A11ow', 'Don’t Save', 'Não salvar', 'Information'].map((name): [object, string] => [
    { name },
    'destructive_term',
  ]),
  [{ name: 'Откры' }, 'label_alphabet'],
  [{ enabled: false }, 'disabled'],
  [{ credential: true }, 'credential'],
  [{ role: 'text' }, 'role'],
  [{ name: 'Design' }, null],
])('the control %o is withheld as %s', (fields, reason) => {
  const button = { role: 'button', name: 'Open', x: 0, y: 0, w: 9, h: 9, enabled: true, credential: false };
  expect(elementSafetyOf({ ...button, ...fields }).withheld).toBe(reason);
});
