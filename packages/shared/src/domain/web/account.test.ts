import { expect, test } from 'vitest';
import {
  isSameWebOrigin,
  isWebOrigin,
  isWebPartition,
  WebAccount,
  WebAccountUpdateInput,
  webOriginOf,
  webPartitionFor,
} from './account.ts';

test.each([
  // text, its origin, whether it is exactly that origin
  ['https://shop.example', 'https://shop.example', true],
  [' https://shop.example\n', 'https://shop.example', true],
  ['http://shop.example:8080', 'http://shop.example:8080', true],
  ['https://shop.example/', 'https://shop.example', false],
  ['HTTPS://Shop.Example:443/login?next=1#top', 'https://shop.example', false],
  ['https://shop.example@evil.example', 'https://evil.example', false],
  ['https://bücher.example', 'https://xn--bcher-kva.example', false],
  ['shop.example', null, false],
  ['', null, false],
  ['file:///etc/passwd', null, false],
  ['javascript:alert(1)', null, false],
  ['https://', null, false],
])('the origin of %j', (value, origin, exact) => {
  expect(webOriginOf(value)).toBe(origin);
  expect(isWebOrigin(value)).toBe(exact);
});

test('two texts that are no web addresses are not the same origin', () => {
  expect(isSameWebOrigin('nothing', 'nothing')).toBe(false);
});

test.each([
  ['a'.repeat(64), true],
  ['a'.repeat(65), false],
  ['_a', false],
  ['a.b', false],
  ['a\n', false],
  ['', false],
])('the profile of the account %j', (id, valid) => expect(isWebPartition(webPartitionFor(id))).toBe(valid));

const stored = {
  id: 'a1',
  label: 'Work',
  site: 'https://shop.example',
  partition: 'persist:evu-web-a1',
  loginUrl: 'https://shop.example/login',
  probeUrl: 'https://shop.example/home',
  createdAt: 1,
};

test('an account of an earlier version gets no permission', () => {
  expect(WebAccount.parse(stored)).toEqual({
    ...stored,
    status: 'unknown',
    durability: 'unknown',
    actionsAllowed: false,
    note: '',
    lastLoginAt: null,
    lastUsedAt: null,
    createdBy: { kind: 'user', botId: null },
  });
});

test.each([
  [{ partition: 'persist:evu-web-a2' }, 'partition must be derived from the account id'],
  [{ partition: 'persist:app' }, 'not an evu-web partition'],
  [{ site: 'https://shop.example/' }, 'site must be an http(s) origin'],
  [{ loginUrl: 'https://login.shop.example/' }, 'loginUrl must be same-origin as site'],
  [{ probeUrl: 'http://shop.example/' }, 'probeUrl must be same-origin as site'],
  [{ probeUrl: 'about:blank' }, 'probeUrl must be an http(s) URL'],
])('an account with %j is refused', (change, message) => {
  const issues = WebAccount.safeParse({ ...stored, ...change }).error?.issues ?? [];
  expect(issues).toContainEqual(expect.objectContaining({ message, path: [Object.keys(change)[0]] }));
});

test('an update changes no measurement', () => {
  expect(WebAccountUpdateInput.parse({ note: 'x', durability: 'durable' })).toEqual({ note: 'x' });
  expect(WebAccountUpdateInput.safeParse({ label: '' }).success).toBe(false);
});
