import { expect, test, vi } from 'vitest';
import { z } from 'zod';
import { parseEach, text, trimmedText, withoutDefaults } from './schema.ts';

test.each([
  ['30 emoji fill 60 units', text(60), '😀'.repeat(30), true],
  ['59 letters and an emoji are 61 units', text(60), `${'a'.repeat(59)}😀`, false],
  ['blanks around a full text', trimmedText(1, 80), ` ${'a'.repeat(80)} `, true],
  ['blanks alone', trimmedText(1, 80), '   ', false],
])('limits count UTF-16 units: %s', (_, schema, value, passes) => {
  expect(schema.safeParse(value).success).toBe(passes);
});

test('a bad row costs only itself and is reported', () => {
  const onBad = vi.fn<(row: unknown) => void>();
  expect(parseEach(z.object({ id: z.string() }), [{ id: 'a' }, { id: 1 }, null, { id: 'b' }], onBad)).toEqual([
    { id: 'a' },
    { id: 'b' },
  ]);
  expect(onBad.mock.calls.map(([row]) => row)).toEqual([{ id: 1 }, null]);
});

test('a patch invents no values', () => {
  const record = z.object({
    on: z.boolean().default(true),
    nested: z.object({ depth: z.int().default(3) }).prefault({}),
    name: text(1, 5),
  });
  const patch = z.object(withoutDefaults(record.shape)).partial();
  expect(patch.parse({})).toEqual({});
  expect(patch.safeParse({ name: 'too long' }).success).toBe(false);
});
