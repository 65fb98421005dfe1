import { expect, test } from 'vitest';
import { memoryEnvBytes, memoryEnvPct } from './limits.ts';

test.each([
  ['0.3', 0.3],
  [' 0.3 ', 0.3],
  ['1', 0.25],
  ['0', 0.25],
  ['-0.2', 0.25],
  ['', 0.25],
  ['a lot', 0.25],
  [undefined, 0.25],
])('a share of %o gives %d', (text, share) => expect(memoryEnvPct(text, 0.25)).toBe(share));

test.each([
  ['0', 0],
  ['1e9', 1e9],
  ['Infinity', 5],
  ['-1', 5],
  ['  ', 5],
])('%o bytes give %d', (text, bytes) => expect(memoryEnvBytes(text, 5)).toBe(bytes));
