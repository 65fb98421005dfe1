import { expect, test } from 'vitest';
import { ScrollbackBuffer } from './scrollback.ts';

test.each([
  ['an old chunk goes whole', 10, ['abcdef', 'ghijkl'], 'ghijkl'],
  ['a chunk that is too large by itself keeps its end', 9, ['é'.repeat(10)], 'éééé'],
  ['a pair on the edge goes whole', 5, ['ab', '😀😀'], '😀'],
  ['half a pair counts as the replacement character', 3, ['ab\udc00'], '\udc00'],
])('%s', (_, cap, chunks, left) => {
  const buffer = new ScrollbackBuffer(cap);
  for (const chunk of chunks) buffer.append(chunk);
  expect(buffer.toString()).toBe(left);
});

test('stays a suffix of all output, within its cap, over thousands of chunks', () => {
  const buffer = new ScrollbackBuffer(5000);
  let all = '';
  for (let i = 0; i < 20_000; i++) {
    const chunk = `${i}é\n`;
    all += chunk;
    buffer.append(chunk);
  }
  const text = buffer.toString();
  expect(all.endsWith(text)).toBe(true);
  expect(Buffer.byteLength(text)).toBeGreaterThan(4900);
  expect(Buffer.byteLength(text)).toBeLessThanOrEqual(5000);
  expect(buffer.tail(100)).toBe(all.slice(-100));
  expect(buffer.tail(0)).toBe('');

  buffer.clear();
  buffer.append('new');
  expect(buffer.toString()).toBe('new');
});

test('the modes of dropped output are kept, also of a sequence that came in two pieces', () => {
  const buffer = new ScrollbackBuffer(10);
  for (const chunk of ['\x1b[?1049h\x1bc\x1b[?1000;1h\x1b=\x1b[?20', '04h\x1b[?1002h\x1b[?1000h', 'x'.repeat(30)]) {
    buffer.append(chunk);
  }
  expect(buffer.droppedModes).toBe('\x1b[?1h\x1b=\x1b[?2004h\x1b[?1002h\x1b[?1000h');
});
