import { expect, test } from 'vitest';
import { createCreationDelay } from './creationDelay.ts';
import { Pump } from './pump.ts';
import { createReplayGate } from './replayGate.ts';

/** A terminal that takes what it got when told to, and asks `gate` about its answers as it does so. */
const createPane = (pump = new Pump(), { isFocused = false, isNew = false } = {}) => {
  const got: string[] = [];
  const underway: (() => void)[] = [];
  const gate = createReplayGate({
    write: (text, taken) => {
      got.push(text);
      underway.push(taken);
    },
    pump,
    isFocused: () => isFocused,
    isNew,
  });
  const take = () => {
    for (const taken of underway.splice(0)) taken();
  };
  const settleDown = () => {
    for (let round = 0; round < 200; round++) take();
  };
  return { gate, got, take, settleDown, shown: () => got.join('') };
};

const cursorPlace = '\x1b[8;1R';

test('what is printed live shows at once, and nothing is lost while the terminal is hidden', () => {
  const { gate, shown, settleDown } = createPane(new Pump(), { isFocused: true });
  gate.push('c', 2);
  gate.setActive(true);
  expect(shown()).toBe('');
  gate.settle('ab', 2);
  settleDown();
  gate.push('d', 3);
  expect(shown()).toBe('abcd');

  gate.setActive(false);
  gate.push('ef', 4);
  settleDown();
  expect(shown()).toBe('abcd');
  gate.setActive(true);
  gate.push('g', 6); // behind what still waits
  settleDown();
  expect(shown()).toBe('abcdefg');

  gate.stop();
  gate.push('h', 7);
  settleDown();
  expect(shown()).toBe('abcdefg');
});

test('answers to old questions stay away from the program, those to new ones reach it', () => {
  const { gate, take, settleDown } = createPane();
  gate.settle('\x1b[6n', 4);
  gate.setActive(true);
  expect(gate.isLateAnswer(cursorPlace)).toBe(true);
  expect(gate.isLateAnswer('y')).toBe(false);
  take();
  gate.push('\x1b[6n', 4);
  expect(gate.isLateAnswer(cursorPlace)).toBe(false);
  settleDown();

  gate.setActive(false);
  gate.push('\x1b[6n', 8);
  gate.setActive(true);
  expect(gate.isLateAnswer(cursorPlace)).toBe(true);

  const fresh = createPane(undefined, { isNew: true });
  fresh.gate.settle('\x1b[6n', 4);
  fresh.gate.setActive(true);
  expect(fresh.gate.isLateAnswer(cursorPlace)).toBe(false);
});

test('long output is cut, and comes in small pieces: one terminal after the other, the focused one every other turn', () => {
  const pump = new Pump();
  const long = 'x'.repeat(99).concat('\n').repeat(5_000);
  const [focused, other, third] = [createPane(pump, { isFocused: true }), createPane(pump), createPane(pump)];
  const panes = { focused, other, third };
  for (const { gate } of [third, other, focused]) {
    gate.settle(long, long.length);
    gate.setActive(true);
  }
  const turns: string[] = [];
  const before = { focused: 0, other: 0, third: 0 };
  for (let round = 0; round < 100; round++) {
    const served = (['focused', 'other', 'third'] as const).filter((name) => panes[name].got.length > before[name]);
    for (const name of served) before[name] = panes[name].got.length;
    if (served.length > 0 && turns.at(-1) !== served.join()) turns.push(served.join());
    for (const { take } of [focused, other, third]) take();
  }
  expect(turns.slice(0, 6)).toEqual(['third', 'focused', 'third', 'focused', 'other', 'focused']);
  for (const { got, shown } of [focused, third, other]) {
    expect(shown().length).toBeGreaterThan(199_000);
    expect(shown().length).toBeLessThan(201_000);
    expect(Math.max(...got.map(({ length }) => length))).toBe(8_000);
  }
});

test('many new terminals begin one after the other, the focused one at once', () => {
  let now = 0;
  const delay = createCreationDelay(() => now);
  expect(Array.from({ length: 10 }, () => delay(false))).toEqual([0, 25, 50, 75, 100, 125, 150, 175, 200, 200]);
  expect(delay(true)).toBe(0);
  now = 51;
  expect([delay(false), delay(false)]).toEqual([0, 25]);
});

test('a terminal that is only watched draws on the beat, but answers a question at once', async () => {
  const { gate, got } = createPane();
  gate.settle('', 0);
  gate.setActive(true);
  gate.push('a');
  gate.push('b');
  expect(got).toEqual([]);
  await expect.poll(() => got).toEqual(['ab']);
  gate.push('\x1b[6n');
  expect(got).toHaveLength(2);
});
