import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeBridge } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { useApp } from '../store/app.ts';
import { layoutTree } from './layoutTree.ts';
import { MemoryScreen } from './MemoryScreen.tsx';
import { relativeTime } from './times.ts';

afterEach(cleanup);

const facts = (length: number) => Array.from({ length }, (_, n) => `${n}`.padEnd(36, 'x'));
const treeOf = (...sections: [name: string, items: string[], archived?: string[]][]): ProjectMemoryTree => ({
  updatedAt: null,
  raw: '',
  sections: sections.map(([name, items, archived = []]) => ({ name, items, archived })),
});

test('sections stand around the root, and the open one makes room for its facts', () => {
  const tree = treeOf(['A', []], ['B', facts(3), facts(2)], ['C', []], ['D', []], ['E', facts(25)], ['F', []]);
  const closed = layoutTree(tree, 1000, 600, null);
  expect(closed.sections.map(({ side }) => side)).toEqual([1, 1, 1, -1, -1, -1]);
  expect(closed.sections[1]).toMatchObject({ x: expect.closeTo(181.9, 1), y: expect.closeTo(-70) });

  const right = layoutTree(tree, 1000, 600, 'B');
  expect([...right.dividers, ...right.leaves].map(({ y }) => Math.round(y))).toEqual([
    -156, -44, -130, -100, -70, -18, 12,
  ]);
  expect(right).toMatchObject({ cx: 360, svgH: 600 });
  expect(right.leaves[0]).toMatchObject({ w: 260, label: `0${'x'.repeat(33)}…` });

  const left = layoutTree(tree, 1000, 600, 'E');
  expect(left).toMatchObject({ cx: 640, cy: 437, dividers: [] });
  expect(left.leaves[0]).toMatchObject({ x: expect.closeTo(-551.9, 1), y: expect.closeTo(-326) });
});

test.each([
  [59, 'just now'],
  [90, '2 minutes ago'],
  [25 * 3600, 'yesterday'],
])('%i seconds later it is %s', (seconds, words) => {
  expect(relativeTime(new Date(0).toISOString(), 'en', 'just now', seconds * 1000)).toBe(words);
});

test('a fact is read by keys alone; a past version is viewed and left, and a late one is dropped', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(1000);
  const late = Promise.withResolvers<ProjectMemoryTree>();
  const commit = (hash: string) => ({ hash, date: 'no date', message: hash, sectionsCount: 1, itemsCount: 1 });
  createFakeBridge({
    replies: {
      'projectMemory:read': treeOf(['Stack', ['Node']], ['Pitfalls', ['Cents']]),
      'projectMemory:history': [commit('slow'), commit('first')],
      'projectMemory:readAt': ({ hash }) => (hash === 'slow' ? late.promise : treeOf(['Stack', ['Deno']])),
    },
  }).install();
  useApp.getState().hydrate(sampleSnapshot);
  render(<MemoryScreen />);
  fireEvent.keyDown(await screen.findByLabelText('Pitfalls (1)'), { key: 'Enter' });
  fireEvent.keyDown(screen.getAllByRole('treeitem').at(-1)!, { key: ' ' });
  screen.getByText('1 of 1');
  fireEvent.keyDown(window, { key: 'Escape' });
  screen.getByText('Select a fact to read it in full.');

  fireEvent.click(await screen.findByLabelText('no date — slow'));
  fireEvent.click(screen.getByLabelText('no date — first'));
  await screen.findByText('Click a branch to open its facts.'); // that version lacks the open section
  await act(async () => late.resolve(treeOf()));
  expect(screen.getByRole('status').textContent).toContain('— first');
  fireEvent.click(screen.getByText('Back to present'));
  await screen.findByLabelText('Pitfalls (1)');
  expect(screen.queryByText('Back to present')).toBeNull();
});
