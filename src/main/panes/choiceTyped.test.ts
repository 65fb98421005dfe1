import { expect, test } from 'vitest';
import { menuOn } from './agentScreen.ts';
import { choiceTyped } from './choiceTyped.ts';

test.each([
  ['5', 2], // as the screen counts: its first choices have scrolled away
  ['1', -2],
  ['5 or 6', null],
])('"%s" below a question', (typed, choice) => {
  const menu = menuOn(['Which one?', '❯ 4. Blue', '  5. Red', 'Enter to select'])!;
  expect(choiceTyped(menu, typed)).toBe(choice);
});

test.each([
  ['443', 2],
  ['2', 2],
  ['10', 3],
  ['8080', 4],
  ['500', null],
])('"%s" where the choices are numbers', (typed, choice) => {
  const menu = menuOn([
    'Which port?',
    '❯ 1. 80',
    '  2. 443 (HTTPS)',
    '  3. 10',
    '  4. 8080',
    '  5. Type something.',
    'Enter to select',
  ])!;
  expect(choiceTyped(menu, typed)).toBe(choice);
});
