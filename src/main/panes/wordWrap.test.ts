import { expect, test } from 'vitest';
import { WordWrap } from './wordWrap.ts';

test.each([
  ['The reviewer tests it now.\r\nOk', ['The reviewer', 'tests it now.', 'Ok']],
  ['  1. Only for customers', ['  1. Only for', 'customers']],
  ['\x1b[36mto read a pane\x1b[0m today', ['\x1b[36mto read a', 'pane\x1b[0m today']],
  ['One  \r\nof twelve \x1b[36mcards\x1b[0m', ['One  ', 'of twelve \x1b[36m', 'cards\x1b[0m']],
  ['a pathThatIsLongerThanTheLine', ['a', 'pathThatIsLongerThanTheLine']],
])('%j', (text, lines) => {
  const narrow = new WordWrap();
  narrow.columns = 13;
  expect(narrow.wrap(text).split('\r\n')).toEqual(lines);
  expect(new WordWrap().wrap(text)).toBe(text);
});

test('a line that comes in pieces is one line', () => {
  const narrow = new WordWrap();
  narrow.columns = 13;
  expect(['→ read pane', ' ✓ done\r\n', 'next'].map((text) => narrow.wrap(text)).join('')).toBe(
    '→ read pane ✓\r\ndone\r\nnext',
  );
});
