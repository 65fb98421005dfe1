import type { ProjectMemoryTree } from '@halvek/shared/domain/projectMemory';
import { expect, test } from 'vitest';
import { layoutTree, type PlacedSection } from './layoutTree.ts';

const facts = (length: number) => Array.from({ length }, (_, n) => `${n}`.padEnd(36, 'x'));
const treeOf = (...sections: [name: string, items: string[], archived?: string[]][]): ProjectMemoryTree => ({
  updatedAt: null,
  raw: '',
  sections: sections.map(([name, items, archived = []]) => ({ name, items, archived })),
});

test('sections stand around the root, and the open one makes room for its facts', () => {
  const tree = treeOf(
    ['Stack', []],
    ['Architecture', facts(3), facts(2)],
    ['Conventions', []],
    ['Decisions', []],
    ['Pitfalls', facts(25)],
    ['Glossary', []],
  );
  const closed = layoutTree(tree, 1000, 600, null);
  expect(closed).toMatchObject({ cx: 500, cy: 300, leaves: [], dividers: [], leafSide: 1 });
  expect(closed.sections.map(({ x, y, side }) => [Math.round(x * 10) / 10, Math.round(y), side])).toEqual([
    [0, -140, 1],
    [181.9, -70, 1],
    [181.9, 70, 1],
    [0, 140, -1],
    [-181.9, 70, -1],
    [-181.9, -70, -1],
  ]);

  const right = layoutTree(tree, 1000, 600, 'Architecture');
  expect(right).toMatchObject({ cx: 360, cy: 300, svgH: 600 });
  expect(right.dividers.map(({ y }) => Math.round(y))).toEqual([-156, -44]);
  expect(right.leaves.map(({ row, y }) => [row, Math.round(y)])).toEqual([
    [0, -130],
    [1, -100],
    [2, -70],
    [3, -18],
    [4, 12],
  ]);
  expect(right.leaves[0]).toMatchObject({ x: expect.closeTo(291.9, 1), w: 260, label: `0${'x'.repeat(33)}…` });

  const left = layoutTree(tree, 1000, 600, 'Pitfalls');
  expect(left).toMatchObject({ cx: 640, cy: 437, svgH: 874, dividers: [] });
  expect(left.leaves[0]).toMatchObject({ x: expect.closeTo(-551.9, 1), y: expect.closeTo(-326) });
});

test.each([
  [18, 528], // a window of 1024 pixels
  [18, 944],
  [40, 528],
])('with %i sections on %i pixels, nothing covers a label', (count, width) => {
  const names = ['Third-party services', 'Stack', 'How the billing service talks to the bank', 'Environment'];
  const tree = treeOf(
    ...facts(count).map((_, n): [string, string[]] => [`${n} ${names[n % names.length]}`, facts((n * 7) % 30)]),
  );
  // As they are drawn: upper case of 10 pixels.
  const labelOf = ({ x, y, r, label }: PlacedSection) => {
    const middle = y < 0 ? y - r - 13 : y + r + 13;
    return { left: x - label.length * 3.4, right: x + label.length * 3.4, top: middle - 4, bottom: middle + 4 };
  };
  for (const expanded of [null, ...tree.sections.map(({ name }) => name)]) {
    const { sections, leaves, cx, cy, svgH } = layoutTree(tree, width, 536, expanded);
    const discs = sections.map(({ x, y, r }) => ({ left: x - r, right: x + r, top: y - r, bottom: y + r }));
    const boxes = leaves.map(({ x, y, w }) => ({ left: x, right: x + w, top: y - 12, bottom: y + 12 }));
    const labels = sections.map(labelOf);
    const covered = labels.filter((label) =>
      [...discs, ...boxes, ...labels].some(
        (other) =>
          other !== label &&
          other.left < label.right &&
          label.left < other.right &&
          other.top < label.bottom &&
          label.top < other.bottom,
      ),
    );
    expect(covered).toEqual([]);
    const outside = labels.filter(
      ({ left, right, top, bottom }) => cx + left < 0 || cx + right > width || cy + top < 0 || cy + bottom > svgH,
    );
    expect(outside).toEqual([]);
  }
});
