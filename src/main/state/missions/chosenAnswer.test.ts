import { expect, test } from 'vitest';
import { chosenAnswer } from './chosenAnswer.ts';

test.each([
  ['2', ['Close', 'Continue'], 'Continue'],
  [' 1. ', ['Close', 'Continue'], 'Close'],
  ['3', ['Close', 'Continue'], '3'],
  ['0', ['Close', 'Continue'], '0'],
  ['1 more thing', ['Close', 'Continue'], '1 more thing'],
  ['2', ['2 columns', '3 columns'], '2'],
  ['2', [], '2'],
])('%j to %j means %j', (text, choices, meant) => expect(chosenAnswer(text, choices)).toBe(meant));
