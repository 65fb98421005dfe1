import { expect, test } from 'vitest';
import { WordWrap } from './wordWrap.ts';

test.each([
  ['The reviewer tests it now.\nOk', ['The reviewer', 'tests it now.', 'Ok']],
  ['- Only for all customers', ['- Only for', '  all', '  customers']],
  ['1. Only for customers', ['1. Only for', '   customers']],
  ['  if (a) return b;', ['  if (a)', '  return b;']],
  ['\x1b[36mto read a pane\x1b[0m today', ['\x1b[36mto read a', 'pane\x1b[0m today']],
  ['One  \r\nof twelve \x1b[36mcards\x1b[0m', ['One  ', 'of twelve \x1b[36m', 'cards\x1b[0m']],
  ['twelve \x1b[36mca\x1b[0mrds of it', ['twelve \x1b[36mca\x1b[0mrds', 'of it']],
  ['a pathThatIsLonger it is done', ['a', 'pathThatIsLonger it is', 'done']], // its end is in the next row
  ['All done ✅ ok', ['All done ✅', 'ok']],
])('%j', (text, lines) => {
  expect(new WordWrap(13).wrap(text).split('\r\n')).toEqual(lines);
  expect(new WordWrap(80).wrap(text)).toBe(text.replace(/\r?\n/g, '\r\n'));
});

test('a line that comes in pieces is one line, also when a word or a colour is cut', () => {
  const narrow = new WordWrap(13);
  expect(['→ read pa', 'ne', ' \x1b[38;5;2', '45m✓ done\r\n', 'next'].map((text) => narrow.wrap(text)).join('')).toBe(
    '→ read pane \x1b[38;5;245m✓\r\n  done\r\nnext',
  );
});
