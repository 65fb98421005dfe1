import { expect, test, vi } from 'vitest';
import { onResume } from './onResume.ts';

test('a jump of the clock is a sleep, a busy moment is not', () => {
  vi.useFakeTimers();
  let now = 0;
  const resumed = vi.fn<() => void>();
  const stop = onResume(resumed, () => now);
  for (const elapsed of [5000, 12_000, 5000]) {
    now += elapsed;
    vi.advanceTimersByTime(5000);
  }
  expect(resumed).not.toHaveBeenCalled();
  now += 3_600_000;
  vi.advanceTimersByTime(5000);
  expect(resumed).toHaveBeenCalledOnce();
  stop();
  vi.useRealTimers();
});
