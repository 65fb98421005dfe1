/** What a pane's program is doing, read from the characters that it draws. The markers are the CLIs' own texts. */
import { terminalTraits } from '@halvek/adapters/specs';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { PendingPrompt } from './contract.ts';

// A title ends at the first BEL or ESC: were it allowed to hold them, an unfinished one would swallow what follows, and
// a binary file on the screen would stop the app for seconds.
const CONTROL_SEQUENCES =
  // oxlint-disable-next-line no-control-regex -- these are the ones to remove
  /\x1b\[[\d;?]*[A-Za-z]|\x1b\][^\x07\x1b]*(?:\x07|\x1b\\)|\x1b[()][A-Z\d]|\r/g;

/** The text without colours, cursor moves, window titles and carriage returns. */
export const stripAnsi = (text: string): string => text.replace(CONTROL_SEQUENCES, '');

const TEXT_WINDOW = 4000;
const GATE_WINDOW = 1500;

/** Finds the question that a program waits on, in the end of its raw output. Some may be better read elsewhere. */
export const detectPrompt = (
  raw: string,
  findMenu = printedMenu,
  findLimit = detectUsageLimit,
  isPassword = isPasswordPrompt,
): PendingPrompt | null => {
  const text = stripAnsi(raw).slice(-TEXT_WINDOW);
  const lines = text.split('\n').map((line) => line.trimEnd());
  const lastLine = lines.findLast(Boolean)?.trim() ?? '';
  return (
    detectStartupGate(text) ??
    findMenu(lines) ??
    findLimit(lines) ??
    (YES_NO_QUESTION.test(lastLine) ? { kind: 'confirm', question: lastLine, choices: ['yes', 'no'] } : null) ??
    (isPassword(lastLine) ? { kind: 'password', question: lastLine, choices: [] } : null)
  );
};

interface Gate {
  marker: RegExp;
  question: string;
  options: { key: string; label: string; shown: RegExp }[];
}

/** What a CLI asks before it starts at all. Its keys are heard without Enter. */
const STARTUP_GATES: Gate[] = [
  {
    marker: /Workspace Trust Required/,
    question: 'Cursor: Workspace Trust Required — do you trust the contents of this directory?',
    options: [
      { key: 'a', label: 'Trust this workspace', shown: /Trust this workspace(?!, but)/ },
      {
        key: 'w',
        label: "Trust this workspace, but don't enable all MCP servers",
        shown: /Trust this workspace, but don.t enable all MCP servers/,
      },
      { key: 'q', label: 'Quit', shown: /\bQuit\b/ },
    ],
  },
  {
    marker: /Do you trust the contents of this directory\?/,
    question: 'Grok: Do you trust the contents of this directory?',
    options: [
      { key: 'y', label: 'Yes, proceed', shown: /Yes, proceed/ },
      { key: 'n', label: 'No, quit', shown: /No, quit/ },
    ],
  },
  {
    marker: /Login with \S+/,
    question: 'Grok: not logged in — sign in (a human must complete the browser login) or quit.',
    options: [
      { key: 'l', label: 'Login', shown: /Login with \S+/ },
      { key: 'q', label: 'Quit', shown: /\bQuit\b/ },
    ],
  },
];

export const detectStartupGate = (text: string): PendingPrompt | null => {
  const screen = text.slice(-GATE_WINDOW);
  for (const { marker, question, options } of STARTUP_GATES) {
    const from = screen.search(marker);
    const shown = from < 0 ? [] : options.filter((option) => option.shown.test(screen.slice(from)));
    if (shown.length < 2) continue;
    return { kind: 'choice', question, choices: shown.map(({ label }) => label), keys: shown.map(({ key }) => key) };
  }
  return null;
};

/** Without such a hint, a numbered list is just part of an answer. */
const CONFIRMATION_HINT = /enter\s+to\s+confirm|esc\s+to\s+cancel|↵|press\s+enter/i;
const CHOICE_LINE = /^\s*[❯>▶*›]?\s*(\d+)[.)]\s+(.{1,120})$/;
/** How far apart two choices may stand. */
const CHOICE_GAP = 3;
const QUESTION_LINES = 8;

/** The last menu of a program that prints line by line; null when its beginning has scrolled away. */
export const printedMenu = (lines: readonly string[]): PendingPrompt | null => {
  if (!CONFIRMATION_HINT.test(lines.join('\n'))) return null;
  const menu: { number: number; label: string; line: number }[] = [];
  for (let line = lines.length - 1; line >= 0; line--) {
    const [, digits, label] = CHOICE_LINE.exec(lines[line]!) ?? [];
    if (!digits || !label) continue;
    const number = Number(digits);
    const next = menu[0];
    if (next && (number !== next.number - 1 || next.line - line > CHOICE_GAP)) break;
    menu.unshift({ number, label: label.trim(), line });
  }
  const [first] = menu;
  if (menu.length < 2 || first!.number !== 1) return null;
  const above = lines.slice(Math.max(0, first!.line - QUESTION_LINES), first!.line);
  return { kind: 'choice', question: above.filter(Boolean).join('\n').trim(), choices: menu.map(({ label }) => label) };
};

/**
 * Where a CLI moves the cursor from word to word, its output has no blanks. Claude Code names the limit: "5-hour", "weekly"
 * or a model's. Without its "fast" one, it works on.
 */
const USAGE_LIMIT = /you['’]ve\s*(?:hit|used|reached)\s*your(?!\s*fast)[\w\s-]{0,25}limit/i;
const REFUSED_LOGIN = [
  /·\s*Please\s*run\s*\/login|Please\s*run\s*\/login\s*·/i, // Claude Code
  /■\s*(?:unexpected\s*status\s*401|.*sign\s*in\s*again)/i, // Codex, once it has given up
  /✕\s*\[API\s*Error:.*(?:"code":\s*401|API\s*key\s*not\s*valid)/i, // Gemini CLI
];

/** What stops an agent, and how near the end it stands: further up, it mostly belongs to the past. */
const STOPS = [
  { notice: USAGE_LIMIT, lines: 14 },
  ...REFUSED_LOGIN.map((notice) => ({ notice, lines: 20 })), // Gemini CLI prints 16 below it
];

/** The words go on behind it, or are quoted. Claude Code itself ends there, or adds an error behind a dot. */
const QUOTED_LOGIN =
  /Please run \/login(?:["”’`,;:!?)]|\.? +[\p{L}\p{N}"“‘`(])|["“‘`]\p{L}[\p{L} ]*· Please run \/login/iu;

/**
 * Agents write of such limits and logins too, as when the program that they build has one. A CLI's own notice of a limit
 * begins its row, or has the mark of Codex's errors, which can say more before it.
 */
export const quotesNotice = (row: string): boolean =>
  QUOTED_LOGIN.test(row) ||
  (!/^\s*■/.test(row) && /[\p{L}\p{N}"'“‘`]/u.test(row.slice(0, USAGE_LIMIT.exec(row)?.index ?? 0)));

/** Claude Code goes on by itself when a limit is reset: what it says then is below the notice. Until then, it says so too. */
export const isClaudesWord = (row: string): boolean => /^●\s*(?!Usage limit reached)\S/.test(row);

/** Also a login that the vendor refuses: either way, the agent can't go on before the person has done something. */
export const detectUsageLimit = (lines: readonly string[]): PendingPrompt | null => {
  const from = lines.findIndex((line, place) =>
    STOPS.some((stop) => lines.length - place <= stop.lines && stop.notice.test(line)),
  );
  if (from < 0) return null;
  const notice = lines.slice(from).map((line) => line.trim());
  const question = notice.filter(Boolean).slice(0, 3).join('\n');
  return {
    kind: 'text',
    question,
    choices: [],
    isNotice: true,
    ...(USAGE_LIMIT.test(notice[0]!) && { isLimit: true }),
  };
};

const YES_NO_QUESTION = /\((?:y\/n|s\/n|yes\/no)\)\s*[:?]?$/i;

const PASSWORD_PROMPTS = [
  /\[sudo(?:: [^\]]+)?\] .+:$/i, // in any language
  /^(?!the )(?:[\w-]+ ){0,3}pass(?:word|phrase|wort)(?: (?:for .+|\(.+\)))?:$/i,
  // Of keys and archives. One that goes on otherwise asks for something else, such as the password's file or length.
  /^(?:verifying - )?(?:please )?(?:re-?)?(?:enter|type|bad) (?:(?!for |of )\S+ ){0,4}pass ?(?:word|phrase)(?:,.+| (?:again|for|or|to|\().*)?:$/i,
  /^(?:please )?(?:enter |verify )?(?:(?:the|your|user|so|new|current|old) ){0,2}pin(?: (?:and|for) .+)?:$/i,
  /^(?:enter it again|digite-a novamente):$/i, // PostgreSQL's tools, behind the first
  /'s password:$/i, // ssh
  /: _{8}.*<[^<>]+>[\s\bx│mqj└─┘*_]*$/, // gpg's box, with nothing drawn behind its buttons but the frame
  /^\[[^\]]+\] .+ password:$/i, // unzip
  /^(?:(?:(?:re)?digite|informe|verificar) )?(?:(?:a|uma) )?(?:(?:nova|atual) (?:\S+ )?)?senha(?: (?:antiga|atual|novamente))?(?: (?:d[aeo]|para) .+)? ?:$/i,
];

/** ssh puts it before what the other machine asks. */
const ASKING_ACCOUNT = /^(?:doas )?\([^\s)]+\) /;
/** What programs draw around it that take each key themselves. */
const DRAWN_QUESTION = /^\? (.+?:)(?: (?:[›‣].*|\[.+\]))?$/;

export const isPasswordPrompt = (line: string): boolean => {
  const question = line.trim().replace(ASKING_ACCOUNT, '').replace(DRAWN_QUESTION, '$1');
  return PASSWORD_PROMPTS.some((prompt) => prompt.test(question));
};

/** What stands in the row of the cursor. */
export const lastRow = (raw: string): string => {
  const text = stripAnsi(raw);
  return text.slice(text.lastIndexOf('\n') + 1).trimEnd();
};

/** Whether the cursor stands behind a shell's prompt. */
export const looksLikeShellPrompt = (raw: string): boolean => /[$#%❯](?:\s|$)/.test(lastRow(raw));

/** Whether the end of the output leaves a mode of the terminal on. */
const isOn = (raw: string, mode: number) => raw.lastIndexOf(`\x1b[?${mode}h`) > raw.lastIndexOf(`\x1b[?${mode}l`);

/** Whether a program wants to know what is pasted. Shells do so while they read a command. */
export const takesPaste = (raw: string): boolean => isOn(raw, 2004);
/** Editors and the like have one. */
export const hasOtherScreen = (raw: string): boolean => isOn(raw, 1049);
export const readsCommand = (raw: string): boolean => takesPaste(raw) && !hasOtherScreen(raw);

// oxlint-disable-next-line no-control-regex -- window titles begin and end with these
const OSC_TITLE_RE = /\x1b\]0;([^\x07\x1b]*)(?:\x07|\x1b\\)/g;
const BRAILLE_SPINNER_RE = /[\u2800-\u28ff]/;
const BUSY_MARKERS = /esc to (?:interrupt|cancel)/i;

/** The last window title in raw output; null when there is none. */
export const lastTitle = (raw: string): string | null => {
  let title: string | null = null;
  for (const [, found] of raw.matchAll(OSC_TITLE_RE)) title = found!;
  return title;
};

const titleSpins = (raw: string) => BRAILLE_SPINNER_RE.test(lastTitle(raw) ?? '');

/** Whether one piece of output shows an agent at work. */
export const agentBusyIn = (chunk: string): boolean => titleSpins(chunk) || BUSY_MARKERS.test(stripAnsi(chunk));

/** Whether the end of an agent's output shows it waiting for a prompt. */
export const looksLikeAgentIdle = (adapter: AdapterId, raw: string): boolean => {
  if (titleSpins(raw)) return false;
  const text = stripAnsi(raw).slice(-2000);
  return (terminalTraits(adapter).composer?.test(text) ?? false) || !BUSY_MARKERS.test(text.slice(-400));
};
