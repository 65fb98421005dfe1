import { expect, test, vi } from 'vitest';
import type { Window } from '../../runtime/window.ts';
import type { Desktop } from './desktop.ts';
import { createWindow, type MainWindowOptions } from './window.ts';

test.each([
  ['crashed once', true, true],
  ['crashes again and again', true, false],
  ['has ended otherwise', false, true],
])('a browser that %s while the window opens: another one is tried only after a crash', async (_, crashed, may) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const openWindow = vi.fn<Desktop['openWindow']>().mockRejectedValueOnce(new Error('ended'));
  openWindow.mockResolvedValue({ closed: false } as Window);
  const desktop = { openWindow, hasCrashed: async () => crashed, mayRecover: () => may } as unknown as Desktop;
  const opened = createWindow({ desktop } as MainWindowOptions).then(({ closed }) => !closed);
  expect(await opened.catch(() => false)).toBe(crashed && may);
});
