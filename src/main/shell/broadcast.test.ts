import { expect, test, vi } from 'vitest';
import { createBroadcast } from './broadcast.ts';
import { createRefs } from './refs.ts';

test('a push reaches everyone who is there, in order, whoever fails', () => {
  const heard: string[] = [];
  const hears = (name: string) => () => void heard.push(name);
  const refs = createRefs();
  refs.evidenceWatcher = { sync: hears('evidence'), stop() {} };
  refs.figmaImports = { handlePaneEvent: hears('figma') };
  refs.missionChat = {
    handleBroadcast() {
      throw new Error('full');
    },
  };
  refs.remoteLink = { handleBroadcast: hears('phone'), stop() {}, cancelPairing() {} };
  const failures = vi.spyOn(console, 'error').mockImplementation(() => {});
  const broadcast = createBroadcast(refs, { push: hears('window') });

  broadcast('state:patch', { panes: [] });
  expect(heard.splice(0)).toEqual(['window', 'evidence', 'phone']);
  broadcast('pane:event', { type: 'data', paneId: 'p', chunk: '' });
  expect(heard).toEqual(['window', 'figma', 'phone']);
  expect(failures).toHaveBeenCalledTimes(2);
  failures.mockRestore();
});
