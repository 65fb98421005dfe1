import { expect, test } from 'vitest';
import { menuOn } from './agentScreen.ts';
import { choiceTyped, ticksTyped } from './choiceTyped.ts';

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

test.each([
  ['1, 2', [0, 1]],
  ['2 and 1', [1, 0]],
  ['1 1', [0]],
  ['12', null],
  ['1, 3', null], // that one takes words
  ['2 of them', null],
])('"%s" where several can be ticked', (typed, places) => {
  const rows = ['Which ones?', '❯ 1. [ ] Red', '  2. [ ] Blue', '  3. [ ] Type something', 'Enter to select'];
  expect(ticksTyped(menuOn(rows)!, typed)).toEqual(places);
  expect(ticksTyped(menuOn(rows.map((row) => row.replace('[ ] ', '')))!, typed)).toBeNull();
});
