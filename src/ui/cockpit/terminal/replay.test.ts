import { expect, test } from 'vitest';
import { keepEnd, mergeReplay } from './replay.ts';

test.each([
  ['a chunk that the replay holds already', 'abc', 10, [{ text: 'bc', offset: 8 }], 'abc', 10],
  ['one that goes on behind its end', 'abc', 10, [{ text: 'bcdef', offset: 8 }], 'abcdef', 13],
  [
    'one that was sent twice',
    'abc',
    10,
    [
      { text: 'bcdef', offset: 8 },
      { text: 'ef', offset: 11 },
    ],
    'abcdef',
    13,
  ],
  ['one after a gap', 'abc', 10, [{ text: 'x', offset: 12 }], 'abcx', 13],
  ['a line of our own', 'abc', 10, [{ text: '✗' }, { text: 'd', offset: 10 }], 'abc✗d', 11],
  ['a replay that failed', '', 0, [{ text: 'x', offset: 7 }], 'x', 8],
])('merges %s', (_, data, end, queued, text, cursor) => {
  expect(mergeReplay(data, end, queued)).toEqual({ text, cursor });
});

test('a text that is too long begins with a line, in the modes that were set before', () => {
  expect(keepEnd('short', 5)).toBe('short');
  const text = `\x1b[?2004h\x1b[?1000;1006h\x1b[?25l\x1b[?1006l first\r\nsecond\r\nthird`;
  expect(keepEnd(text, 12)).toBe('\x1b[m\x1b[?2004h\x1b[?1000h\x1b[?25l\x1b[?1006lthird');
  expect(keepEnd('no line breaks\x1b[2Jscreen', 14)).toBe('\x1b[m\x1b[2Jscreen');
});
