import { expect, test } from 'vitest';
import { sampleHarness } from '../../fakeBridge/schedules.ts';
import { layoutHarnessMap, timelineSeries } from './layout.ts';

test('the kinds share the two sides, with pinned and confirmed facts on top', () => {
  const facts = sampleHarness.facts.filter(({ id }) => ['f0', 'f5', 'f10', 'f2'].includes(id));
  const { height, kinds } = layoutHarnessMap(facts, 720);
  expect(height).toBe(168);
  expect(kinds.map(({ x, y, leaves }) => [x, y, ...leaves.map((leaf) => `${leaf.x} ${leaf.y} ${leaf.label}`)])).toEqual(
    [
      [128, -15, '162 -45 Note 0: people answ…', '162 -15 Note 5: people answ…', '162 15 Note 10: people ans…'],
      [-128, -15, '-336 -15 Note 2: people answ…'],
    ],
  );
});

test('the growth line never falls below nothing', () => {
  const runs = [3, -5, 2].map((change) => ({ added: Math.max(change, 0), removed: Math.max(-change, 0) }));
  expect(timelineSeries(runs)).toEqual([3, 0, 2]);
});
