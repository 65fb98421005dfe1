import { expect, test } from 'vitest';
import { diffRows } from './diffRows.ts';

const KINDS = { '.': 'same', '-': 'remove', '+': 'add' } as const;

test.each([
  ['.-+.', '1 2 2 3'],
  ['+.....+...', '1 2 3 (1) 5 6 7 8 9 (1)'],
  ['.....-', '(3) 4 5 6'],
])('the lines %s are numbered and folded as %s', (kinds, expected) => {
  const rows = diffRows(kinds.split('').map((sign) => ({ kind: KINDS[sign as keyof typeof KINDS], text: '' })));
  expect(rows.map((row) => (row.kind === 'gap' ? `(${row.count})` : row.number)).join(' ')).toBe(expected);
});
