import { expect, test } from 'vitest';
import { chordOf } from './chord.ts';

test.each([
  ['Ctrl', '[', '\x1b'],
  ['Ctrl', '\\', '\x1c'],
  ['Ctrl', ']', '\x1d'],
  ['Ctrl', '^', '\x1e'],
  ['Ctrl', '_', '\x1f'],
  ['Ctrl', '/', '\x1f'],
  ['Ctrl', '@', '\0'],
  ['Ctrl', '6', '\x1e'],
  ['Ctrl', '8', '\x7f'],
  ['Ctrl', '+', ''],
  ['Ctrl', 'Dead', ''], // an accent, where US keyboards have "["
  ['Ctrl', 'c', undefined],
  ['Ctrl', 'ArrowUp', undefined],
  ['Alt', '.', '\x1b.'],
  ['Alt', 'f', undefined],
  ['CtrlAlt', '[', undefined],
  ['', ']', undefined],
])('%s with %s', (held, key, sent) => {
  const [ctrlKey, altKey] = [held.startsWith('Ctrl'), held.endsWith('Alt')];
  expect(chordOf({ key, ctrlKey, altKey, metaKey: false })).toBe(sent);
});
