/** Reads the rows of an agent's screen: its menu, its input line, and whether it works. The markers are the CLIs' own. */
import { MARKED_ROW } from '@halvek/adapters/specs';
import type { PendingPrompt } from './contract.ts';

export interface Menu extends PendingPrompt {
  kind: 'choice';
  /** The index of the choice at the pointer. */
  pointer: number;
  /** The number before the first choice; null without numbers. A long menu shows only a part. */
  firstNumber: number | null;
  /** The pane is too low for it, and the next menu may look the same. */
  isCut: boolean;
}

export const isMenu = (prompt: PendingPrompt | null): prompt is Menu => prompt !== null && 'pointer' in prompt;

export const isSameQuestion = (a: PendingPrompt | null, b: PendingPrompt | null): boolean =>
  a !== null && b !== null && a.question === b.question && a.choices.join('\n') === b.choices.join('\n');

const NUMBERED = /^(\s*(?:[❯›▶●>↑↓] +)?)(\d+)[.)] +(\S.*)$/;
const RULE = /^\s*[─▔╭]─*▔*╮?$/;
const HINT = /enter(?:\/esc)? (?:to )?(?:select|confirm|continue|submit)|esc to cancel|press enter|ctrl\+g to edit|↵/i;
/** No input line and no prompt of the transcript is indented, so this is a menu, whatever its hint says. */
const INDENTED_POINTER = /^\s+[❯›] +\S/;
/** Above a dialog of Claude, which has no hint when it asks about its plan. The input line is hidden then. */
const CLAUDE_DIALOG = /^▔{9}/;
const QUESTION_ROWS = 10;
const CUT_NOTE = '(The pane is too small to show all of this question. If in doubt, ask the user to enlarge it.)';
/** Gemini CLI never shows more than three choices at a time. */
const MORE_NOTE = '(There are more choices below these. If none fits, answer in your own words.)';

const withoutBox = (row: string) => row.replace(/^(\s*)│/, '$1 ').replace(/\s*│$/, '');

/** Earlier prompts and answered menus have marks too, but only the last one takes keys. */
const lastMarked = (rows: readonly string[]) => rows.findLastIndex((row) => MARKED_ROW.test(row));

/** Claude scrolls a long text in its input line, whose mark is then out of sight: "─── ↑ 8 more ───". */
const SCROLLED_INPUT = /^─+ ↑ \d+ more ─/;
/** No agent asks with a search: such a list was opened by the person. */
const SEARCH_FIELD = /^\s*│? ?⌕ /;

/** A menu has a pointer on one choice, a hint or a box, and no input line below it. */
export const menuOn = (screen: readonly string[]): Menu | null => {
  const at = lastMarked(screen);
  if (at < 0 || screen.some((row, index) => SEARCH_FIELD.test(row) || (index > at && SCROLLED_INPUT.test(row))))
    return null;
  const rows = screen.map(withoutBox);
  const found = numberedAround(rows, at) ?? unnumberedAround(rows, at);
  // In a low pane, only one choice may be in sight.
  if (found.length < (found[0]?.number ? 1 : 2)) return null;
  const [first, last] = [found[0]!, found.at(-1)!];

  const below = rows.slice(last.row + 1).join(' ');
  const isMenu =
    HINT.test(below.replace(/\s+/g, ' ')) ||
    INDENTED_POINTER.test(screen[at]!) ||
    /│ +●/.test(screen[at]!) ||
    (first.label === 'Submit answers' && !below.trim()) ||
    rows.slice(0, first.row).some((row) => CLAUDE_DIALOG.test(row));
  // Claude's input line stands right below a rule, and what is typed there may look like anything.
  if (!isMenu || RULE.test(rows[first.row - 1] ?? '')) return null;

  const question = questionIn(rows.slice(0, first.row));
  const isCut = question.length === 0 || found.length === 1;
  const hasMore = rows.slice(last.row + 1).some((row) => row.trim() === '▼');
  return {
    kind: 'choice',
    question: [...question, ...(isCut ? [CUT_NOTE] : hasMore ? [MORE_NOTE] : [])].join('\n'),
    isCut,
    choices: found.map(({ label }) => label.replace(/\s+/g, ' ')),
    pointer: found.findIndex(({ row }) => row === at),
    firstNumber: first.number,
  };
};

/** Codex draws no rule, but begins the last prompt with this. */
const CODEX_PROMPT = /^› /;

/** What stands at the end of these rows, below their last rule or prompt. */
const questionIn = (rows: readonly string[]): string[] =>
  rows
    .slice(rows.findLastIndex((row) => RULE.test(row) || CODEX_PROMPT.test(row)) + 1)
    .map((row) => row.trim())
    .filter((row) => /[\p{L}\d]/u.test(row))
    .slice(-QUESTION_ROWS);

/** Gemini CLI also asks for a text, and at last whether all answers are right: both without a menu. */
const formOn = (screen: readonly string[]): PendingPrompt | null => {
  const end = screen.findLastIndex((row) => /^\s*│ Enter to submit/.test(row));
  const input = lastMarked(screen);
  if (end < 0 || input > end) return null;
  const rows = screen.slice(0, end).map(withoutBox);
  const takesText = input > rows.findLastIndex((row) => RULE.test(row));
  const question = questionIn(takesText ? rows.slice(0, input) : rows).join('\n');
  return takesText
    ? { kind: 'text', question, choices: [] }
    : { kind: 'choice', question, choices: ['Submit answers', 'Cancel'], keys: ['\r', '\x1b'] };
};

export const questionOn = (screen: readonly string[]): PendingPrompt | null => menuOn(screen) ?? formOn(screen);

const HISTORY_SEARCH = /^ *(?:reverse-i-search:|Search prompts|\(r:\))/;

interface View extends PendingPrompt {
  isView: true;
}

/** What the person has opened over the input line. Escape closes all that the CLIs have, but no editor. */
export const viewOn = (screen: readonly string[]): View => ({
  isView: true,
  kind: 'choice',
  question: [
    `The user has left ${screen.some((row) => HISTORY_SEARCH.test(row)) ? 'the history search' : 'a view or an editor'} open in this terminal. The agent hears no prompt until it is closed:`,
    ...questionIn(screen),
  ].join('\n'),
  choices: ['Close it'],
  keys: ['\x1b'],
});
export const isView = (prompt: PendingPrompt | null): prompt is View => prompt !== null && 'isView' in prompt;

interface Choice {
  row: number;
  label: string;
  number: number | null;
}

/** The choices' numbers follow each other in one column; descriptions and rules may stand between them. */
const numberedAround = (rows: readonly string[], at: number): Choice[] | null => {
  const read = (row: number) => {
    const [, lead, digits, label] = NUMBERED.exec(rows[row]!) ?? [];
    return label ? { row, label, number: Number(digits), column: lead!.length + digits!.length } : null;
  };
  const pointed = read(at);
  if (!pointed) return null;
  const walk = (step: 1 | -1) => {
    const choices: Choice[] = [];
    for (let row = at + step, next = pointed.number + step; rows[row] !== undefined && next > 0; row += step) {
      const choice = read(row);
      if (!choice || Math.abs(choice.column - pointed.column) > 1) continue;
      if (choice.number !== next) break;
      choices.push(choice);
      next += step;
    }
    return choices;
  };
  return [...walk(-1).toReversed(), pointed, ...walk(1)];
};

const TICKED = /^\s*(?:[❯›] +)?(?:\d+\. )?\[.\] /;

/** Without numbers, they stand directly below each other. What hands in several ticks stands below them, further in. */
const unnumberedAround = (rows: readonly string[], at: number): Choice[] => {
  const column = /^\s*[❯›] +(?=\S)/.exec(rows[at]!)?.[0].length;
  if (column === undefined) return [];
  const pointer = rows[at]!.search(/\S/);
  const isTicked = (row: number) => TICKED.test(rows[row] ?? '');
  const isChoice = (row: number) => {
    const indent = rows[row]?.search(/\S/) ?? -1;
    return indent === column || (indent > pointer && (isTicked(row) || (row >= at && isTicked(row - 1))));
  };
  let [from, to] = [at, at];
  while (isChoice(from - 1)) from--;
  while (isChoice(to + 1)) to++;
  return rows.slice(from, to + 1).map((row, index) => ({
    row: from + index,
    label: row.replace(/^\s*(?:[❯›] +)?/, ''),
    number: null,
  }));
};

export interface InputLine {
  row: number;
  /** What it shows, which may be a suggestion. */
  text: string;
  /** What is typed runs in a shell. */
  isShell: boolean;
}

/** null when there is none. */
export const inputLineOn = (screen: readonly string[]): InputLine | null => {
  const row = lastMarked(screen);
  if (row < 0 || menuOn(screen)) return null;
  const marked = withoutBox(screen[row]!).trim();
  return { row, text: marked.slice(1).trim(), isShell: marked.startsWith('!') };
};

/** What stands between the last prompt that the agent was given and its input line. */
export const saidSincePrompt = (screen: readonly string[]): string[] => {
  const said = screen.slice(0, inputLineOn(screen)?.row);
  return said.slice(lastMarked(said) + 1);
};

const EDGE = /^\s*(?:[─▄▀▔]{3}|[╭╰])/;
/** Codex looks for an earlier prompt, or for a word of the conversation, in the last row. */
const SEARCH_ROW = /^ *(?:reverse-i-search:|Find:)/;

/**
 * The input line in which the cursor stands, so that keys go there; null while they go to a view, a search, a menu or an
 * editor. The CLIs leave the terminal's cursor where they draw their own.
 */
export const inputLineAt = (screen: readonly string[], cursorRow: number): InputLine | null => {
  if (SEARCH_ROW.test(screen[cursorRow] ?? '')) return null;
  for (let row = cursorRow; row > 0; row--) {
    const [here, above] = [screen[row] ?? '', screen[row - 1]!];
    if (SCROLLED_INPUT.test(above)) return { row, text: here.trim(), isShell: false };
    const [, mark, text = ''] = /^ ?([❯›>*!])(?: +(.*))?$/.exec(here) ?? [];
    const isFirst = EDGE.test(above) || (!above && /[›!]/.test(mark ?? '')); // Codex has drawn no edge until 0.170
    if (mark && isFirst) return { row, text, isShell: mark === '!' };
    if (EDGE.test(here) || INDENTED_POINTER.test(here)) return null;
  }
  return null;
};

/** What the first row of an input line holds, without its mark. */
export const textOfInput = (row: string): string => withoutBox(row).trim().replace(MARKED_ROW, '').trim();

/** Claude says below its input line that it works, the others within these rows above it. */
const STATUS_ROWS = 8;

/** With vim keys, Claude says so only by the line that ends with how long it has worked: "✽ Pondering… (3s · ↓ 163 tokens)". */
const WORKS = /[(·•] ?esc to interrupt|\(esc to cancel|^\s*[·✢✳✶✻✽*●] \S.*… \(\d+[hms]/i;

/**
 * At its usage limit, Claude Code waits for the reset, and then goes on by itself. It says so below its input line for as
 * long as it does. It also does in the conversation, where this stays, until a later word there.
 */
const AWAITS_RESET = /^\s*continuing (?:automatically|shortly)\b/i;
const LIMIT_WORD = /^● (?:Usage limit re(?:ached|set)|Automatic continue)\b/;
const REACHED_WORD = /^● Usage limit reached\b[^·]*· +continuing\b/;

export const awaitsReset = (screen: readonly string[]): boolean => {
  const end = screen.findLastIndex((row) => EDGE.test(row));
  if (end < (inputLineOn(screen)?.row ?? Infinity)) return false;
  const below = screen.slice(end + 1).filter(Boolean);
  if (below.some((row) => AWAITS_RESET.test(row))) return true;
  const isCutOff = below.every((row) => /^\s*⚠ Usage limit/.test(row)); // by a low pane
  const said = saidSincePrompt(screen);
  return isCutOff && REACHED_WORD.test(said.slice(said.findLastIndex((row) => LIMIT_WORD.test(row))).join(' '));
};

/** Whether it says around its input line, or without one anywhere, that it works. */
export const showsWork = (screen: readonly string[]): boolean => {
  const input = inputLineOn(screen);
  return screen.slice(Math.max(0, (input?.row ?? 0) - STATUS_ROWS)).some((row) => WORKS.test(row));
};

/** It prints the first over its input line, where it runs on in the next row, and the second below it. */
const CODEX_STARTS = /^› state db backfill is running|^\w.*before retrying startup|^\s*Waiting for startup/;

/** Codex has drawn its input line, but still starts. A prompt that it has, it hands in by itself then. */
export const stillStarts = (screen: readonly string[]): boolean => {
  const input = screen.findLastIndex((row) => row.startsWith('›'));
  return input >= 0 && screen.slice(input).some((row) => CODEX_STARTS.test(row));
};

export const waitsForPrompt = (screen: readonly string[]): boolean =>
  inputLineOn(screen) !== null && !formOn(screen) && !showsWork(screen) && !awaitsReset(screen);
