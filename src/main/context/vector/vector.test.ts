import { expect, onTestFinished, test } from 'vitest';
import { embedText } from './embed.ts';
import { openSqliteVecIndex } from './vecIndex.ts';

test('a text has the same vector wherever it is embedded', () => {
  const entries = (text: string) =>
    [...embedText(text)].flatMap((value, at) => (value ? [`${at}: ${value.toFixed(4)}`] : []));
  expect(entries('Go go')).toEqual(['75: -1.0000']);
  expect(entries('abc')).toEqual(['3: -0.3015', '11: -0.9045', '113: -0.3015']);
});

test('the index gives the nearest first, replaces a vector, and has nothing to do with zeros', async () => {
  const opened = await openSqliteVecIndex(':memory:');
  if (!opened.ok) throw new Error(opened.reason);
  const { index } = opened;
  onTestFinished(index.close);
  index.upsert('fact', 'a', embedText('something else'), 1);
  index.upsert('fact', 'a', embedText('rounding of prices'), 3);
  index.upsert('episode', 'b', embedText('rounded price'), 2);
  index.upsert('fact', 'wordless', embedText('é ?'), 9);
  expect(index.countRows()).toBe(2);
  const [held, older, unknown] = [
    { kind: 'fact', id: 'a', updatedAt: 3 },
    { kind: 'fact', id: 'a', updatedAt: 1 },
    { kind: 'episode', id: 'a', updatedAt: 3 },
  ] as const;
  expect(index.missing([older, held, unknown])).toEqual([older, unknown]);
  expect(index.query(embedText('rounding of prices'), 9)).toMatchObject([
    { id: 'a', similarity: expect.closeTo(1) },
    { id: 'b' },
  ]);
  expect(index.query(embedText('?'), 9)).toEqual([]);
});
