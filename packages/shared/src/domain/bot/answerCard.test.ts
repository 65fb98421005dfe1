import { expect, test } from 'vitest';
import { HTTPS_URL } from './answerCard.ts';

test.each([
  ['HTTPS://a.b', true],
  ['http://a.b', false],
  ['javascript:https://', false],
  [`https://${'a'.repeat(2040)}`, true],
  [`https://${'a'.repeat(2041)}`, false],
])('card address %s: %s', (url, valid) => {
  expect(HTTPS_URL.safeParse(url).success).toBe(valid);
});
