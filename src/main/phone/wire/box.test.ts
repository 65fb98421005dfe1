import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { base64urlDecode, open, seal } from './box.ts';
import { createRemoteEnvelopeSender } from './envelope.ts';

const key = randomBytes(32);

test('bytes have one text only', () => {
  expect(['', 'AA', '-_8'].map((text) => base64urlDecode(text)?.toString('hex'))).toEqual(['', '00', 'fbff']);
  expect(['A', 'AB', 'AA==', '+/8', 'A A', 'AÁ'].filter((text) => base64urlDecode(text))).toEqual([]);
});

test('a box that is changed, cut or holds no JSON in UTF-8 opens to nothing', () => {
  const box = seal(key, Buffer.from('"é"'));
  expect(open(key, box)).toBe('é');
  const bad = [
    { ...box, c: box.c.slice(0, 20) },
    { ...box, n: box.n.slice(4) },
    { ...box, n: 'A'.repeat(32) },
    ...['{', '\xef\xbb\xbf1', '"\xc0\x80"'].map((text) => seal(key, Buffer.from(text, 'latin1'))),
  ];
  expect(bad.map((one) => open(key, one))).toEqual(bad.map(() => undefined));
});

test('the largest envelope is the largest that the relay takes', () => {
  const send = createRemoteEnvelopeSender(key);
  const ofSize = (size: number) => send({ k: 'evt', e: 'e', d: 'x'.repeat(size) });
  const room = 768_000 - JSON.stringify(open(key, ofSize(0)!)).length;
  expect([ofSize(room)?.c.length, ofSize(room + 1)]).toEqual([1_024_022, null]);
});
