import { expect, test, vi } from 'vitest';
import { createBroadcast } from './broadcast.ts';

test('a push reaches everyone who is there, in order, whoever fails', () => {
  const heard: string[] = [];
  const { broadcast, listen } = createBroadcast();
  const hears = (name: string) => listen(name, () => void heard.push(name));
  hears('window');
  const leave = hears('evidence');
  listen('mission chat', () => {
    throw new Error('full');
  });
  hears('phone');
  const failures = vi.spyOn(console, 'error').mockImplementation(() => {});

  broadcast('state:patch', { panes: [] });
  expect(heard.splice(0)).toEqual(['window', 'evidence', 'phone']);
  leave();
  broadcast('pane:event', { type: 'data', paneId: 'p', chunk: '' });
  expect(heard).toEqual(['window', 'phone']);
  expect(failures).toHaveBeenCalledTimes(2);
  failures.mockRestore();
});
