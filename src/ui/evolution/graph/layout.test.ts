import { expect, test } from 'vitest';
import { fitnessWindow, graphNeighbours, layoutEvolutionGraph } from './layout.ts';

test.each([
  [[72], 60, 80],
  [[95, 98], 80, 100],
  [[0], 0, 20],
  [[45], 40, 60],
  [[12, 88], 0, 100],
])('the axis for %j runs from %d to %d', (values, min, max) => expect(fitnessWindow(values)).toEqual({ min, max }));

const layoutOf = (parents: Record<string, string | null>, fitness: Record<string, number>, activeId: string) =>
  layoutEvolutionGraph({
    versions: Object.entries(parents).map(([id, parentVersionId], createdAt) => ({
      id,
      parentVersionId,
      createdAt,
      status: 'REJECTED',
    })),
    activeId,
    fitnessOf: (id) => fitness[id] ?? null,
    rollbacks: [],
    height: 200,
  });

test('seven children without a fitness each have a point of their own', () => {
  const children = Object.fromEntries('abcdefg'.split('').map((id) => [id, 'root']));
  const { nodes, width } = layoutOf({ root: null, ...children }, { root: 60 }, 'root');
  expect(nodes.map(({ x, y }) => `${x},${y}`).join(' ')).toBe(
    '72,95 168,95 186,109 204,81 204,123 204,67 204,137 204,53',
  );
  expect(width).toBe(268);
});

test('crowded children never meet, wherever they begin, and push the next generation on', () => {
  for (const fitness of [10, 50, 95]) {
    const children = Object.fromEntries(Array.from({ length: 30 }, (_, at) => [`child${at}`, 'root']));
    const { nodes, width } = layoutOf(
      { root: null, ...children, grandchild: 'child0' },
      { root: fitness, grandchild: 100 - fitness },
      'root',
    );
    const distances = nodes.flatMap((a) => nodes.filter((b) => a !== b).map((b) => Math.hypot(a.x - b.x, a.y - b.y)));
    expect(Math.min(...distances)).toBeGreaterThan(12);
    const [last, ...others] = nodes.toReversed();
    expect(Math.max(...others.map(({ x }) => x))).toBeLessThan(last!.x - 50);
    expect(width).toBe(last!.x + 100);
  }
});

test('the keys lead to the lineage first, then from top to bottom', () => {
  const layout = layoutOf(
    { root: null, low: 'root', high: 'root', active: 'root' },
    { low: 20, high: 90, active: 50 },
    'active',
  );
  expect(graphNeighbours(layout, 'root')).toEqual({ child: 'active' });
  expect(graphNeighbours(layout, 'high')).toEqual({ parent: 'root', previous: 'active', next: 'low' });
  expect(layout.edges.map(({ kind }) => kind)).toEqual(['rejected', 'rejected', 'lineage']);
});

test('parents that loop or are missing are drawn all the same', () => {
  expect(layoutOf({ a: 'b', b: 'a', c: 'gone' }, {}, 'a').nodes.map(({ gen }) => gen)).toEqual([1, 1, 0]);
});
