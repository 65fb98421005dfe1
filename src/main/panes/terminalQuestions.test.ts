import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { SCREEN_ANSWERS_MS, TerminalQuestions } from './terminalQuestions.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const create = (text = 'one\r\ntwo\r\n') => {
  const written: string[] = [];
  const questions = new TerminalQuestions({
    write: (answer) => written.push(answer),
    screen: () => ({ text, rows: 30 }),
  });
  return { questions, written };
};

test('questions that nobody on screen answers are answered, also when they come in pieces', () => {
  const { questions, written } = create();
  for (const piece of ['text\x1b', '[6', 'n\x1b[c', '\x1b[>0c\x1b[5n', '\x1b[2J\x1b[16n']) questions.printed(piece);
  vi.advanceTimersByTime(SCREEN_ANSWERS_MS);
  expect(written).toEqual(['\x1b[3;1R\x1b[?1;2c\x1b[>0;276;0c\x1b[0n']);
  expect(questions.accepts('\x1b[3;1R')).toBe(false); // the window was late
  vi.advanceTimersByTime(SCREEN_ANSWERS_MS * 100);
  expect(written).toHaveLength(1);
  expect(questions.accepts('\x1b[1;2R')).toBe(true); // Shift+F3
});

test('the terminal on screen goes first', () => {
  const { questions, written } = create();
  questions.printed('\x1b[6n\x1b[c');
  expect(questions.accepts('\x1b[7;4R')).toBe(true);
  expect(questions.accepts('\x1b[?1;2c')).toBe(true);
  expect(questions.accepts('x')).toBe(true);
  vi.advanceTimersByTime(SCREEN_ANSWERS_MS);
  expect(written).toEqual([]);
});

test('below many lines, the cursor is in the last row', () => {
  const { questions, written } = create('line\r\n'.repeat(100));
  questions.printed('\x1b[6n');
  vi.advanceTimersByTime(SCREEN_ANSWERS_MS);
  expect(written).toEqual(['\x1b[30;1R']);
});
