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

test('what has no fitness stands below the axis, one beside the other', () => {
  const children = Object.fromEntries('abc'.split('').map((id) => [id, 'root']));
  const { nodes, bottom, foot } = layoutOf({ root: null, ...children }, { root: 60, b: 65 }, 'root');
  const [root, a, b, c] = nodes;
  expect([root!.y < bottom, b!.y < root!.y, a!.y > bottom, a!.y < foot]).toEqual([true, true, true, true]);
  expect([c!.y, c!.x - a!.x, b!.x]).toEqual([a!.y, 58, a!.x]);
});

test('crowded children never cover each other, whatever their fitness, and push the next generation on', () => {
  const children = Array.from({ length: 30 }, (_, at) => `child${at}`);
  const fitness = Object.fromEntries(children.map((id, at) => [id, at % 3 ? (at * 7) % 90 : 50]));
  const parents = { root: null, ...Object.fromEntries(children.map((id) => [id, 'root'])), grandchild: 'child0' };
  const { nodes, width } = layoutOf(parents, { root: 50, ...fitness, grandchild: 5 }, 'root');
  const near = nodes.flatMap((a) =>
    nodes.filter((b) => a.id < b.id && Math.abs(a.x - b.x) < 50 && Math.abs(a.y - b.y) < 35),
  );
  expect(near).toEqual([]);
  const [last, ...others] = nodes.toReversed();
  expect(Math.max(...others.map(({ x }) => x))).toBeLessThan(last!.x - 50);
  expect(width).toBe(last!.x + 64);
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
