import { expect, test } from 'vitest';
import { formOf } from '../page/formOf.ts';
import { asFieldWrites, inForm, isSameAmount } from './amount.ts';

test.each([
  ['3,80', '380', '3.8'],
  ['84,5', '845', '84.5'],
  ['84.50', '8.450,00', '84,50'],
  ['1.234,5', '1,23', '1234,50'],
  ['1.234,5', '1,234.50', 'the same'],
  ['84.50', 'R$ 84,5', 'the same'],
  ['1200', '12.00', null], // many a field counts cents, and many a person types them
  ['1200', '1.200', 'the same'],
  ['1.234', '1234', 'the same'],
  ['1.234', '1.23', null],
  ['500', '99', null],
  ['-12,50', '12,50', '-12,50'],
  ['0', '0,00', 'the same'],
  ['007', '7', 'the same'],
  ['1.5', '1:30', 'the same'],
  ['912345678', '+351 912 345 678', 'the same'],
  ['5 boxes of flour', '12', 'the same'],
  ['12', '', 'the same'],
  ['24122026', '24/12/2026', 'the same'],
  ['24.12.2026', '12/24/2026', 'the same'],
  ['01.02.2027', '2027-01-02', '2027-02-01'],
  ['01.02.2027', '1/2/2027', null],
  ['01/02/2027', '1/2/2027', 'the same'],
  ['01.02.2027', '01.02.27', 'the same'],
])(
  'where %j was typed and the page holds %j, that is %j: the same, or how the field writes it',
  (typed, held, found) => {
    expect(isSameAmount(typed, held) ? 'the same' : asFieldWrites(typed, held)).toBe(found);
  },
);

test.each([
  ['12.50', '84,5', '84.5'],
  ['€ 1.250,50', '84.50', '84,5'],
  ['12.50', '1.234,56', '1234.56'],
  ['12.50', '1200', '1200'],
  ['12.50', 'Size 1,5 or so', 'Size 1,5 or so'],
  ['12', '84,5', '84,5'],
  ['12/24/2026', '01.02.2027', '02/01/2027'],
  ['24/12/2026', '01.02.2027', '01/02/2027'],
  ['2026-12-24', '1.2.2027', '2027-02-01'],
  ['01/02/2026', '01.02.2027', '01.02.2027'], // nothing tells which is the day
])('where %j stood while teaching, %j is typed as %j', (taught, text, typed) => {
  expect(inForm(text, formOf(taught))).toBe(typed);
});
