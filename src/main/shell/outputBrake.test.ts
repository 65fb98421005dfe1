import { expect, test } from 'vitest';
import { OutputBrake } from './outputBrake.ts';

test('only the program that prints faster than the window draws has to wait', () => {
  const calls: string[] = [];
  const brake = new OutputBrake({
    pauseOutput: (pane) => calls.push(`pause ${pane}`),
    resumeOutput: (pane) => calls.push(`resume ${pane}`),
  });
  const print = (paneId: string, units: number) => brake.sent({ type: 'data', paneId, chunk: 'x'.repeat(units) });
  expect(print('typing', 10)).toBeUndefined();
  const drawn = Array.from({ length: 50 }, () => print('flood', 64_000)).filter((taken) => taken !== undefined);
  expect(drawn.length).toBeLessThan(50);
  expect(calls).toEqual(['pause flood']);
  for (const taken of drawn.slice(0, 5)) taken();
  expect(calls).toHaveLength(1);
  for (const taken of drawn.slice(5)) taken();
  expect(calls).toEqual(['pause flood', 'resume flood']);
});
