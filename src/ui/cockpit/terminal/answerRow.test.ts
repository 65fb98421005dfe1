import { expect, test } from 'vitest';
import { answerRow } from './answerRow.ts';

const claude = (answer: string, gap: number, input = '❯') => `

 ▐▛███▛█   Claude Code

❯ Question

${answer}

✻ Worked for 0s${'\n'.repeat(gap + 1)}──────────────────
${input}
──────────────────
  ⏵⏵ bypass permissions on`;

const GEMINI = `5. Be specific for the best results
▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄
 > Question
▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀
✦ Yes.



──────────────────
 YOLO Ctrl+Y

▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄▄
 *   Type your message
▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀▀
 ~/shop
`;

const CODEX = `› Question


• Yes.
  └ Tip: Use /keymap

  Worked for <1s



› Ask Codex to do anything

  GPT-6-Astra high · ~/shop
  ← for agents`;

test.each([
  ['a short answer far above the input line', claude('● Yes.', 20), 0],
  ['the end of a long one', claude('● One\n  two\n  three\n  four\n  five\n  six', 20), 4],
  ['an answer right above the input line', claude('● Yes.', 1), null],
  ["an answer that Gemini's frame would hide, with the input line", GEMINI, 4],
  ['an answer with notes below it, with the input line', CODEX, 0],
  ['the end of a screen whose input line has scrolled away', claude('● Yes.', 20, '  the ninth row'), null],
  ['an answer of one row, with nothing else on the screen', `${'\n'.repeat(15)}● Yes.${'\n'.repeat(15)}❯`, 6],
  ['the input line of a screen that was cleared', `${'\n'.repeat(30)}❯`, null],
  ['the end of a screen without any text', '\n'.repeat(35), null],
])('%s is in view', (_, screen, first) => expect(answerRow(screen.split('\n'), 10)).toBe(first));
