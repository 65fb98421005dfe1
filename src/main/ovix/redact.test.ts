import { expect, test } from 'vitest';
import { redactOvixQuestions, restoreOvixChoiceLabels } from './labels.ts';
import { isSensitiveOvixKey, redactOvixState, redactOvixText } from './redact.ts';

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
  expect([...secret, ...open].filter(isSensitiveOvixKey)).toEqual(secret);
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

test.each([
  [{ stripUrlQuery: false }, 'https://a.io/?f=[path] [path] b/c?d=1'],
  [{ stripHomePaths: false }, 'https://a.io/ /home/me/y b/c'],
])('with %j, less is taken out', (options, scrubbed) => {
  expect(redactOvixText('https://me:pw@a.io/?f=/home/me/x /home/me/y b/c?d=1', options)).toBe(scrubbed);
});

test('a scrubbed label yields to one that stays, and is restored in choice and probabilities', () => {
  const criteria = { '/home/me/a': 'see /home/me/a', '[path]': null, password: 'the field' };
  const { questions, labelMap } = redactOvixQuestions({ q: { type: 'choice', criteria } });
  expect(questions.q!.criteria).toEqual({ '[path] #2': 'see [path]', '[path]': null, password: 'the field' });
  const answer = { type: 'choice', confidence: 1 } as const;
  const sent = { q: { ...answer, choice: '[path] #2', probabilities: { '[path] #2': 0.7, '[path]': 0.2, x: 0.1 } } };
  expect(restoreOvixChoiceLabels(sent, labelMap)).toEqual({
    q: { ...answer, choice: '/home/me/a', probabilities: { '/home/me/a': 0.7, '[path]': 0.2, x: 0.1 } },
  });
});

test('a token is found behind what only begins like one', () => {
  expect(redactOvixText('eyJaaaaaaaa.b-eyJaaaaaaaa.bbbbbbbb.cccc')).toBe('[redacted].cccc');
  expect(redactOvixText('eyJaaaaaaaa.b eyJaaaaaaaa.bbbbbbbb.cccc')).toBe('eyJaaaaaaaa.b [redacted]');
});

test.each(['/home/', 'a://', '?a=', 'x)/home/', '-----BEGIN PRIVATE KEY-----', 'a', '-eyJaaaaaaaa'])(
  'a long hostile text of "%s" is scrubbed in no time',
  (piece) => {
    const before = process.threadCpuUsage();
    redactOvixState(piece.repeat(200_000 / piece.length));
    expect(process.threadCpuUsage(before).user / 1000).toBeLessThan(1000);
  },
);
