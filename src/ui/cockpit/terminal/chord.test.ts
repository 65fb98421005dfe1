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
  ['Ctrl', 'º', ''], // beside the "1", where others have what ends the program
  ['Alt', 'å', '\x1bå'],
  ['Ctrl', 'х', undefined], // a Cyrillic one goes by its place, which also has the "["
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
