import { EventEmitter } from 'node:events';
import { expect, test } from 'vitest';
import type { View } from '../../runtime/view.ts';
import { PageWindows } from './pageWindows.ts';

test('a page stays in view whose window closes itself as it is shown', async () => {
  const aView = () => Object.assign(new EventEmitter(), { closed: false, hasFocus: async () => false });
  const [page, opened] = [aView(), aView()];
  const placed: unknown[] = [];
  const windows = new PageWindows(
    async (view, isInView) => {
      placed.push([view === (page as unknown) ? 'page' : 'window', isInView]);
      if (view === (page as unknown)) return;
      opened.closed = true;
      opened.emit('closed');
    },
    () => {},
  );
  windows.current = page as unknown as View;
  windows.add(opened as unknown as View);
  opened.emit('filled');
  await new Promise(setImmediate);
  expect(placed).toEqual([
    ['window', true],
    ['page', true],
  ]);
});
