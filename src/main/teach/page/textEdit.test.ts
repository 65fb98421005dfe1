import { expect, test } from 'vitest';
import { textEdit } from './textEdit.ts';

const HOURS = 'Monday: 9–17\nTuesday: 9–17\n';

test.each<[string, string, Partial<Parameters<typeof textEdit>[2]>, [edit: string, joint: string, typed: string]]>([
  ['', 'Ana', {}, ['filled', '', 'Ana']],
  [HOURS, `${HOURS}Sunday: closed`, {}, ['added', '\n', 'Sunday: closed']],
  ['  * Monday', '  * Monday\n  * Sunday', {}, ['added', '\n  * ', 'Sunday']],
  ['Open', 'Open - in winter', {}, ['added', ' ', '- in winter']],
  ['red, blue', 'red, blue, green', { kind: 'line' }, ['added', ', ', 'green']],
  [HOURS, 'Closed for good', { isCleared: true }, ['replaced', '', 'Closed for good']],
  [HOURS, 'Monday: 9–17\nTuesday: 9–18\n', {}, ['changed', '', '9–18']],
  [HOURS, 'Monday: 9–17', { isCleared: true }, ['changed', '', '']],
  [HOURS, `Monday: 9–17\n\nTuesday: 9–17`, {}, ['filled', '', '']],
  ['Closed on Monday', 'Closed on Sunday', {}, ['changed', '', 'Sunday']],
  ['555 0100', '555 0199', { kind: 'line' }, ['replaced', '', '555 0199']],
  ['10', '100', { kind: 'line' }, ['replaced', '', '100']],
  ['0,00', '1.250,50', { kind: 'line' }, ['replaced', '', '1.250,50']],
  ['R$ 0', 'R$ 0,5', { kind: 'line' }, ['replaced', '', 'R$ 0,5']],
  ['1, 2', '1, 2, 3', { kind: 'line' }, ['added', ', ', '3']],
  ['Summer sale', 'Big summer sale', { kind: 'line' }, ['replaced', '', 'Big summer sale']],
  ['Summer sale', 'New: Summer sale', { kind: 'line' }, ['changed', '', 'New: ']],
  ['red, blue', 'red, green', { kind: 'line' }, ['changed', '', 'green']],
  ['Open', 'Open late', { kind: 'line', isCleared: true }, ['replaced', '', 'Open late']],
  ['2026-01-01', '2026-02-01', { kind: 'value' }, ['replaced', '', '2026-02-01']],
])('%j becomes %j %o', (before, after, box, [edit, joint, typed]) => {
  expect(textEdit(before, after, { isCleared: false, kind: 'lines', ...box })).toEqual({ edit, joint, typed });
});
