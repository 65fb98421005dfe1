import { expect, test } from 'vitest';
import { cutText, definedOnly, isFoundBy, own, roundHalfUp } from './values.ts';

test('a table holds only its own entries', () => {
  expect(own({ a: 1 }, 'a')).toBe(1);
  expect(own({ a: 1 }, 'constructor')).toBeUndefined();
});

test('an undefined field of a patch wipes nothing', () => {
  expect({ a: 1, b: 2, ...definedOnly({ a: undefined, b: null }) }).toEqual({ a: 1, b: null });
});

test.each([
  [1.005, 2, 1.01],
  [0.00015, 4, 0.0002],
  [1.15, 1, 1.2],
  [1.149, 1, 1.1],
  [0, 4, 0],
])('rounds %d to %d decimals', (value, digits, rounded) => {
  expect(roundHalfUp(value, digits)).toBe(rounded);
});

test.each([
  ['ab😀', 3, 'ab'],
  ['ab😀', 4, 'ab😀'],
  ['abc', 2, 'ab'],
  ['abc', 5, 'abc'],
])('cuts %s at %d units, never inside an emoji', (value, max, cut) => {
  expect(cutText(value, max)).toBe(cut);
});

test.each([
  ['joao', true],
  [' JOÃO da ', true],
  ['', true],
  ['João Lima', false],
])('a search for "%s" finds João da Silva: %s', (typed, isFound) => {
  expect(isFoundBy(typed, 'João da Silva')).toBe(isFound);
});
