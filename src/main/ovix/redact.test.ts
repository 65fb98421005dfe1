import { expect, test } from 'vitest';
import { isSensitiveKey, redactOvixState } from './redact.ts';

const github = `ghp_${'a1'.repeat(12)}`;

test.each([
  // Addresses lose logins and queries, and keep the sentence around them.
  ['See https://me:pw@a.io/x?q=1.', 'See https://a.io/x.'],
  [String.raw`{"u":"https:\/\/me:pw@a.io\/x?q=1"}`, String.raw`{"u":"https:\/\/a.io\/x"}`],
  [String.raw`https:\u002f\u002fme:pw@a.io/x#y`, String.raw`https:\u002f\u002fa.io/x`],
  ['[docs](https://a.io/x?q=1).', '[docs](https://a.io/x).'],
  ['postgres://me:p/w@db.io/shop', 'postgres://db.io/shop'],
  ['//me:pw@a.io/x', '//a.io/x'],
  ['mailto:a@b.io?subject=hi and a@b.io', 'mailto:a@b.io and a@b.io'],
  ['a.io/x?q=1, b', 'a.io/x, b'],
  ['what? #tag a#b', 'what? #tag a#b'],
  // Paths in a home folder, unless they are the route of another machine.
  ['at /home/me/shop/a.ts:3', 'at [path]'],
  [String.raw`C:\Users\me\a.ts`, '[path]'],
  ['https://a.io/home/me/a.ts', 'https://a.io/home/me/a.ts'],
  ['http://localhost:3000/home/me/a.ts', 'http://localhost:3000[path]'],
  ['http://[::1]:3000/home/me', 'http://[::1]:3000/home/me'],
  ['file:///home/me/a.ts', 'file://[path]'],
  ['vscode://file/home/me/a.ts', 'vscode://file[path]'],
  ['https://a.io,/home/me/a.ts', 'https://a.io,[path]'],
  ['https://a.io/(x)/home/me/a', 'https://a.io/(x)/home/me/a'],
  ['https://a.io/x)/home/me/a', 'https://a.io/x)[path]'],
  // Secrets of known shapes, and given ones.
  [`key ${github}`, 'key [redacted]'],
  ['authorization: bearer abcdefghijkl', 'authorization: Bearer [redacted]'],
  ['evu - a b c d-1234-abcd -ABCD!', '[redacted]!'],
  ['-----BEGIN RSA PRIVATE KEY-----\nx\n-----END RSA PRIVATE KEY-----', '[redacted]'],
  ['hunter22 and hunter2', '[redacted] and hunter2'],
])('%j leaves as %j', (text, scrubbed) => {
  expect(redactOvixState(text, { secrets: ['hunter22', 'and'] })).toBe(scrubbed);
});

test('names tell which values are secrets', () => {
  const secret = 'apiKey X-Api-Key APIKey access_token sessionID deviceId Set-Cookie user.password'.split(' ');
  const open = 'key monkey author tokenCount passwordHint'.split(' ');
  expect([...secret, ...open].filter(isSensitiveKey)).toEqual(secret);
});

test('copies records with all that they hold', () => {
  const shared = { note: 'https://a.io/?q=1' };
  const own: Record<string, unknown> = { password: 12, list: [shared, shared, () => 1], bytes: Buffer.from('x') };
  own.self = own;
  const copy = redactOvixState(own) as { list: unknown[] };
  expect(copy).toEqual({
    password: '[redacted]',
    list: [{ note: 'https://a.io/' }, { note: 'https://a.io/' }, undefined],
    self: '[circular]',
  });
  expect(copy.list[0]).toBe(copy.list[1]);
  expect(own.list).toHaveLength(3);
  expect(redactOvixState({ 'https://a.io/x': 1, 'https://a.io/x?a=1': 2, 'https://a.io/x?a=2': 3 })).toEqual({
    'https://a.io/x': 1,
    'https://a.io/x #2': 2,
    'https://a.io/x #3': 3,
  });
  expect(redactOvixState('a'.repeat(12), { maxStringLength: 10 })).toBe('aaaaaaaaaa…[truncated]');
});

test('long hostile texts are scrubbed in no time', () => {
  const before = process.threadCpuUsage();
  for (const piece of ['/home/', 'a://', '?a=', 'x)/home/', '-----BEGIN PRIVATE KEY-----', 'a'])
    redactOvixState(piece.repeat(20_000 / piece.length));
  expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(1000);
});
