import { expect, test } from 'vitest';
import { mayPageOpen, normalizeTarget, redactUrlForHistory } from './address.ts';

const search = (text: string) => `https://duckduckgo.com/?q=${text}`;

test.each([
  ['HTTPS://Example.com/a', 'HTTPS://Example.com/a'],
  ['about:blank', 'about:blank'],
  ['example.com', 'https://example.com'],
  ['my-shop.example.com/cart', 'https://my-shop.example.com/cart'],
  ['localhost:5173/cart?a=1', 'http://localhost:5173/cart?a=1'],
  ['127.0.0.1', 'http://127.0.0.1'],
  ['localhost not found', search('localhost%20not%20found')],
  ['/home/ada/index.html', 'file:///home/ada/index.html'],
  ['javascript:alert(1)', search('javascript%3Aalert(1)')],
  ['version 1.2', search('version%201.2')],
  ['a & b#c', search('a%20%26%20b%23c')],
])('%j means %j', (typed, url) => expect(normalizeTarget(typed)).toBe(url));

test.each([
  ['https://a.test/', true],
  ['about:blank', true],
  ['file:///etc/passwd', false],
  ['chrome://settings', false],
  ['nonsense', false],
])('a page may go to %j by itself: %j', (url, allowed) => expect(mayPageOpen(url)).toBe(allowed));

test('what is kept of an address has no query and no fragment', () => {
  expect(redactUrlForHistory('https://a.test/b?token=1#c')).toBe('https://a.test/b');
  expect(redactUrlForHistory('not an address?token=1')).toBe('not an address');
});
