import { expect, test } from 'vitest';
import { isTerminalReport, pressesEnter } from './terminalReport.ts';

test.each([
  ['terminal type', '\x1b[?1;2c'],
  ['its version', '\x1b[>0;276;0c'],
  ['status', '\x1b[0n'],
  ['cursor position', '\x1b[12;40R'],
  ['mode', '\x1b[?2004;1$y'],
  ['focus', '\x1b[I'],
  ['mouse move', '\x1b[<35;10;4M'],
  ['colour', '\x1b]11;rgb:0000/0000/0000\x1b\\'],
  ['setting', '\x1bP1$r0m\x1b\\'],
  ['several at once', '\x1b[?1;2c\x1b[1;1R'],
])('%s is a report', (_, data) => expect(isTerminalReport(data)).toBe(true));

test.each([
  ['nothing', ''],
  ['text', 'c'],
  ['Enter', '\r'],
  ['Escape', '\x1b'],
  ['arrow', '\x1b[A'],
  ['Ctrl+arrow', '\x1b[1;5C'],
  ['F3', '\x1bOR'],
  ['Delete', '\x1b[3~'],
  ['Shift+Tab', '\x1b[Z'],
  ['pasted text', '\x1b[200~\x1b[0n\x1b[201~'],
  ['mouse click', '\x1b[<0;10;4M'],
  ['a key after a report', '\x1b[0ny'],
])('%s is the user', (_, data) => expect(isTerminalReport(data)).toBe(false));

test.each([
  ['Enter', '\r', true],
  ['a text with Enter', 'ls\r', true],
  ['Alt+Enter', '\x1b\r', false],
  ['a paste of two lines', '\x1b[200~a\rb\x1b[201~', false],
  ['Enter behind a paste', '\x1b[200~a\rb\x1b[201~\r', true],
])('%s', (_, data, isEnter) => expect(pressesEnter(data)).toBe(isEnter));
