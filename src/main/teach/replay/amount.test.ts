import { expect, test } from 'vitest';
import { formOf } from '../page/formOf.ts';
import { asTaught, isSameAmount } from './amount.ts';

test.each([
  ['3,80', '380', false],
  ['84.50', '8.450,00', false],
  ['1.234,5', '1,23', false],
  ['1.234,5', '1,234.50', true],
  ['84.50', 'R$ 84,5', true],
  ['1200', '12.00', false],
  ['1200', '1.200', true],
  ['1.234', '1234', true],
  ['500', '99', false],
  ['-12,50', '12,50', false],
  ['0', '0,00', true],
  ['007', '7', true],
  ['1.5', '1:30', true],
  ['912345678', '+351 912 345 678', true],
  ['5 boxes of flour', '12', true],
  ['1007', 'C-1007', true],
  ['12', '', true],
  ['24122026', '24/12/2026', true],
  ['24.12.2026', '12/24/2026', true],
  ['01.02.2027', '2027-01-02', false],
  ['01.02.2027', '1/2/2027', false], // whichever day that is
  ['01/02/2027', '1/2/2027', true],
  ['01.02.2027', '01.02.27', true],
])('where %j was typed, %j is the same amount or day: %s', (typed, held, isSame) => {
  expect(isSameAmount(typed, held)).toBe(isSame);
});

test.each([
  ['12.50', '84,5', '84.50'],
  ['12.5', '3,80', '3.80'],
  ['€ 1.250,50', '84.5', '84,50'],
  ['12.50', '1.234,56', '1234.56'],
  ['12.50', '1200', '1200'], // many a field counts cents, and many a person types them
  ['12.50', '1,200', '1,200'],
  ['12.50', 'Size 1,5 or so', 'Size 1,5 or so'],
  ['12', '84,5', '84,5'],
  ['2.10', '2.9', '2.9'], // as of versions
  ['1.2.24', '1.2.3', '1.2.3'],
  ['12/24/2026', '01.02.2027', '02/01/2027'],
  ['24/12/2026', '01.02.2027', '01/02/2027'],
  ['2026-12-24', '1.2.2027', '2027-02-01'],
  ['01/02/2026', '01.02.2027', '01.02.2027'], // nothing tells which is the day
])('as the field writes %j, %j is %j', (taught, text, typed) => {
  expect(asTaught(text, formOf(taught))).toBe(typed);
});

test.each([
  ['84.50', '1.500', 'Write "1500" or "1.5".'],
  ['84,50', '1,500', 'Write "1500" or "1,5".'],
  ['84.50', '1.085', 'Write "1085" or "1.0850".'],
])('where the field wrote %j, %j may be two amounts', (taught, text, message) => {
  expect(() => asTaught(text, formOf(taught))).toThrow(
    expect.objectContaining({ details: { message: expect.stringContaining(message) } }),
  );
});
