import { expect, test } from 'vitest';
import { isOtherAmount } from './amount.ts';

test.each([
  ['1.234,5', '1,23', true],
  ['1.234,5', '1.234,50', false],
  ['84,5', '8,45', true],
  ['84.50', 'R$ 84,5', false],
  ['1250', '12,50', false], // many a mask counts cents
  ['500', '99', true],
  ['0', '0,00', false],
  ['007', '7', false],
  ['24122026', '24/12/2026', false],
  ['1.5', '1:30', false],
  ['912345678', '+351 912 345 678', false],
  ['5 boxes of flour', '12', false],
  ['12', '', false],
])('where %j was typed, %j is another amount: %s', (typed, held, isOther) => {
  expect(isOtherAmount(typed, held)).toBe(isOther);
});
