import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { createFakeBridge } from '../fakeBridge/fakeBridge.ts';
import { sampleSnapshot } from '../fakeBridge/sample.ts';
import { useApp } from '../store/app.ts';
import { MemoryScreen } from './MemoryScreen.tsx';
import { relativeTime } from './times.ts';

afterEach(cleanup);

const treeOf = (...sections: [name: string, items: string[], archived?: string[]][]): ProjectMemoryTree => ({
  updatedAt: null,
  raw: '',
  sections: sections.map(([name, items, archived = []]) => ({ name, items, archived })),
});

const LONG = 'A migration that was merged is never edited. '.repeat(20).trim();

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
      'projectMemory:read': treeOf(['Stack', ['Node']], ['Pitfalls', ['Cents'], [LONG]]),
      'projectMemory:history': [commit('slow'), commit('first')],
      'projectMemory:readAt': ({ hash }) => (hash === 'slow' ? late.promise : treeOf(['Stack', ['Deno']])),
    },
  }).install();
  useApp.getState().hydrate(sampleSnapshot);
  render(<MemoryScreen />);
  fireEvent.keyDown(await screen.findByLabelText('Pitfalls (2)'), { key: 'Enter' });
  screen.getByText('Select a fact to read it in full.');
  fireEvent.keyDown(screen.getAllByRole('treeitem').at(-1)!, { key: ' ' });
  expect(screen.getByText('1 of 1').closest('aside')!.textContent).toContain(LONG);
  fireEvent.keyDown(window, { key: 'Escape' });
  screen.getByText('Select a fact to read it in full.');

  fireEvent.click(await screen.findByLabelText('no date — slow'));
  fireEvent.click(screen.getByLabelText('no date — first'));
  await screen.findByText('Click a branch to open its facts.'); // that version lacks the open section
  await act(async () => late.resolve(treeOf()));
  expect(screen.getByRole('status').textContent).toContain('— first');
  fireEvent.click(screen.getByText('Back to present'));
  await screen.findByLabelText('Pitfalls (2)');
  expect(screen.queryByText('Back to present')).toBeNull();
});

test('the tree begins at its top, and stays where the person has it, but a long section opens at its first fact', async () => {
  vi.spyOn(HTMLElement.prototype, 'clientWidth', 'get').mockReturnValue(1000);
  const treeWith = (count: number) =>
    treeOf(...Array.from({ length: count }, (_, n): [string, string[]] => [`Section ${n}`, n === 1 ? facts : ['One']]));
  const facts = Array.from({ length: 60 }, (_, n) => `Fact ${n}`);
  let count = 3;
  createFakeBridge({
    replies: { 'projectMemory:read': () => treeWith(count), 'projectMemory:history': [] },
  }).install();
  useApp.getState().hydrate(sampleSnapshot);
  render(<MemoryScreen />);
  const box = (await screen.findByRole('tree')).parentElement!;
  const growTo = async (next: number) => {
    count = next;
    fireEvent.click(screen.getByRole('button', { name: 'Refresh' }));
    await screen.findByLabelText(`Section ${next - 1} (1)`);
  };
  await growTo(18);
  expect(box.scrollTop).toBe(0);

  box.scrollTop = 100;
  fireEvent.scroll(box);
  await growTo(24);
  expect(box.scrollTop).toBe(100);

  fireEvent.click(screen.getByLabelText('Section 1 (60)')); // its facts reach above the tree
  expect(box.scrollTop).toBeLessThan(30);
  fireEvent.scroll(box);
  fireEvent.click(screen.getByLabelText('Section 1 (60)'));
  expect(box.scrollTop).toBe(100);
});
