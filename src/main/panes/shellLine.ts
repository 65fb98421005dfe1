import { pressesEnter } from '@halvek/shared/terminalReport';
import type { Delivery } from './contract.ts';
import type { Terminal } from './pty.ts';
import { hasOtherScreen, lastRow, looksLikeShellPrompt, readsCommand } from './detect.ts';
import { Screen } from './screen.ts';
import { isEditor } from './shellRest.ts';
import type { Typist } from './typist.ts';

/** Ctrl-U, in each shell and in the terminal itself. For a text of several lines, some want it more than once. */
const CLEAR = '\x15';
const MOST_CLEARS = 20;
/** Ctrl-Y brings back all that those have taken, but the simplest shells don't know it. */
const BRING_BACK = '\x19';
const BACKSPACE = '\x7f';
const CTRL_C = '\x03';
const [LEFT, RIGHT] = ['\x1b[D', '\x1b[C'];

/** In the corner, a tmux tells how far up its user has scrolled: until "q", it takes each key for a command of its own. */
const SCROLLED = /\[\d+\/\d+\]$/;
/** Between its parts, of which another one than that may have the keyboard. */
const SPLIT = /│|─{8}/;
/** Of interpreters and the like, such as "mysql> ". */
const OTHER_PROMPT = /^[^>]{0,60}>+(?:\s|$)/;

/**
 * Whose line Ctrl-U clears there: to an editor or a menu, it may mean anything. Of an interpreter, nothing tells when it
 * has carried out a line. null: nothing tells.
 */
const lineOwner = async (
  terminal: Pick<Terminal, 'foreground' | 'keyMode'>,
  output: string,
  /** What stands before the cursor: tmux moves it to a prompt that it has drawn earlier. */
  row: string,
): Promise<'shell' | 'interpreter' | 'editor' | null> => {
  if (readsCommand(output)) return 'shell';
  const [program, mode] = [await terminal.foreground(), terminal.keyMode()];
  if (program && mode && (program.isOwn || !mode.byKey)) return 'shell';
  if (isEditor(program, output)) return 'editor';
  // As on another machine.
  if (looksLikeShellPrompt(output) || looksLikeShellPrompt(row.split('│').at(-1)!)) return 'shell';
  return OTHER_PROMPT.test(lastRow(output)) ? 'interpreter' : null;
};

// oxlint-disable no-control-regex -- pastes are marked by such sequences
const ONLY_TEXT = /^(?:\x1b\[200~[^\x1b]*\x1b\[201~|[^\x00-\x1f\x7f])+$/;
const PASTED_LINES = /\x1b\[200~[^\x1b]*[\r\n]/;
/** Else the cursor stands at the end of the line, and what goes on behind it is a shell's suggestion. */
const MOVES_CURSOR = /[\x01\x02]|\x1b(?!\[20[01]~|[[O][AB])/;
/** Not as a part of another key, such as an arrow. */
const ESCAPE = /\x1b(?![[O])/;
// oxlint-enable no-control-regex

const hasPastedLines = (keys: string): boolean => PASTED_LINES.test(keys);
const hasEscape = (keys: string): boolean => ESCAPE.test(keys);

/** A prompt may hold a clock. */
const shapeOf = (text: string) => text.replace(/\d/g, '0');

/** Behind an Escape, the keys of vi take each letter for a command: "i" ends that. Elsewhere it is a letter as any other. */
const leaveViCommands = async (
  write: (keys: string) => void,
  screen: Screen,
  typist: Typist,
  { quiet, atMost }: { quiet: number; atMost: number },
) => {
  let { length } = screen.cursor.before;
  const hasMovedOn = () => screen.cursor.before.length > length;
  write('i');
  await typist.until(hasMovedOn, quiet * 2);
  if (hasMovedOn()) {
    write(BACKSPACE);
    await typist.until(() => !hasMovedOn(), atMost);
  } else if (screen.cursor.behind.length <= 1) {
    ({ length } = screen.cursor.before); // upon the last letter; a longer text may be a suggestion
    write(RIGHT);
    await typist.until(hasMovedOn, quiet * 2);
  }
};

interface ClearedLine {
  /** The keys that bring it back. */
  keys: string;
  /** Nothing is left behind the cursor. */
  isWhole: boolean;
  /** What stands before the cursor now. */
  prompt: string;
}

/** Whether nothing has been typed behind the same prompt, which may name another folder by now. */
const isEmptyLine = ({ cursor }: Screen, prompt: string): boolean => cursor.before.slice(-2) === prompt.slice(-2);

const clearLine = async (
  write: (keys: string) => void,
  screen: Screen,
  typist: Typist,
  /** The keys that have written it. */
  begun: string,
  { quiet, atMost }: { quiet: number; atMost: number },
): Promise<ClearedLine> => {
  // What a shell shows at the end of the row stands further off.
  const goesOnBehind = () => /^ ?\S/.test(screen.cursor.behind);
  await typist.until(() => screen.isRead, atMost);
  const mayBeVi = hasEscape(begun);
  if (mayBeVi) await leaveViCommands(write, screen, typist, { quiet, atMost });
  const [typed, wentOn] = [screen.cursor, goesOnBehind()];
  /** Other output, such as that of a job, only moves the cursor on. */
  const isBackFrom = ({ line, before }: typeof typed) => {
    const now = screen.cursor;
    return now.line < line || (now.line === line && now.before.length < before.length);
  };
  // An empty line would not tell that the key was read, and Ctrl-Y would bring an older text into it.
  if (!wentOn) {
    const isHeard = () => screen.cursor.before !== typed.before;
    write(' ');
    await typist.until(isHeard, atMost * 2);
    // On a busy machine, or far away: the line would be cleared only later, and nobody would know what to bring back.
    if (!isHeard()) return { keys: BACKSPACE, isWhole: false, prompt: '' };
  }
  for (let presses = 0; presses < MOST_CLEARS; presses++) {
    const before = screen.cursor;
    write(CLEAR);
    await typist.until(() => isBackFrom(before), presses > 0 ? quiet * 2 : atMost);
    if (!isBackFrom(before)) break;
    await typist.silence({ quiet, atMost: quiet * 4 });
  }
  const now = screen.cursor;
  let isWhole = !goesOnBehind();
  // In zsh, those keys clear nothing that stood there before the Escape.
  if (mayBeVi && isWhole) {
    write(LEFT);
    await typist.until(() => isBackFrom(now), quiet * 2);
    isWhole = !isBackFrom(now);
    write(isWhole ? CLEAR : RIGHT);
  }
  const isCut = wentOn && isWhole && MOVES_CURSOR.test(begun);
  const isSeen = now.line === typed.line && shapeOf(typed.before).startsWith(shapeOf(now.before)) && !isCut;
  // In zsh, the keys of vi know no Ctrl-Y.
  const all = wentOn ? BRING_BACK : ONLY_TEXT.test(begun) ? begun : BRING_BACK + BACKSPACE;
  return { keys: isSeen ? typed.before.slice(now.before.length) : all, isWhole, prompt: now.before };
};

const takeLine = (heldKeys: string[]): string => {
  const end = heldKeys.findIndex((keys) => pressesEnter(keys) || keys === CTRL_C);
  const line = heldKeys.splice(0, end < 0 ? heldKeys.length : end);
  if (heldKeys[0] === '\r') heldKeys.shift();
  return line.join('');
};

interface ShellLineOptions {
  terminal: Terminal;
  typist: Typist;
  /** The end of it, with the last whole screen. */
  output: () => string;
  settle: { quiet: number; atMost: number };
}

/** What the person has begun to type in a shell makes room for a command of ours, and comes back behind that. */
export class ShellLine {
  readonly #options: ShellLineOptions;
  /** The keys that they have pressed there since their last Enter. */
  #begun = '';
  /** Comes back with the next prompt, unless they go on before. */
  #aside: Pick<ClearedLine, 'keys' | 'prompt'> | undefined;
  /** Only while it is looked at. */
  #screen: Screen | undefined;

  constructor(options: ShellLineOptions) {
    this.#options = options;
  }

  printed(chunk: string): void {
    this.#screen?.write(chunk);
  }

  /** `isRun`: with an Enter at its end. */
  pressed(keys: string, isRun: boolean): void {
    this.#begun = isRun || keys === CTRL_C ? '' : this.#begun + keys;
  }

  /**
   * The shell would run what they have begun together with what `type` types. null when that could not be set aside.
   * `heldKeys`: what they press meanwhile. The rest of their line is taken out of it, without the Enter that would run it.
   */
  async makeRoom(type: () => Promise<Delivery>, heldKeys: string[]): Promise<Delivery | null> {
    await this.#scrollDown();
    if (!this.#begun) return type();
    const { terminal, typist, output: read, settle } = this.#options;
    const output = read();
    const screen = (this.#screen = this.#draw(output));
    await typist.until(() => screen.isRead, settle.atMost);
    const owner = await lineOwner(terminal, output, screen.cursor.before);
    const write = (keys: string) => terminal.write(keys);
    const hasLine = owner === 'shell' || owner === 'interpreter';
    // In a tmux, an editor's text can look like a prompt: to leave vi's commands there would write into the file.
    const mayBeEditor = hasLine && hasOtherScreen(output) && hasEscape(this.#begun);
    const cleared = hasLine && !mayBeEditor && (await clearLine(write, screen, typist, this.#begun, settle));
    this.#screen = undefined;
    // Their prompt stands further up, so that nothing tells whose lines they are.
    if (!cleared) return mayBeEditor || (!owner && hasPastedLines(this.#begun)) ? null : type();
    const { keys, isWhole, prompt } = cleared;
    if (!isWhole || (keys && owner === 'interpreter')) {
      write(keys);
      return null;
    }
    const delivery = await type();
    if (delivery === 'taken') {
      this.#begun = '';
      if (keys) this.#aside = { keys: keys + takeLine(heldKeys), prompt };
    } else write(keys);
    return delivery;
  }

  async #scrollDown(): Promise<void> {
    const { terminal, typist, output, settle } = this.#options;
    if (!hasOtherScreen(output()) || !(await terminal.foreground())?.name.startsWith('tmux')) return;
    const screen = (this.#screen = this.#draw(output()));
    await typist.until(() => screen.isRead, settle.atMost);
    const top = () => screen.rows().slice(0, 2); // above it may stand the status line
    const isScrolled = () => top().some((row) => SCROLLED.test(row) && row.length === terminal.cols);
    if (isScrolled() && !screen.rows().some((row) => SPLIT.test(row))) {
      terminal.write('q');
      await typist.until(() => !isScrolled(), settle.atMost);
    }
    this.#screen = undefined;
  }

  /** `isFree`: no other command is on its way. */
  async bringBack(isFree: () => boolean): Promise<void> {
    const aside = this.#aside;
    if (!aside || !isFree()) return;
    const goesOn = this.#begun !== '';
    const mayBeCovered = hasOtherScreen(this.#options.output()); // as by an editor on another machine
    const isElsewhere = (goesOn || mayBeCovered) && !(await this.#standsBehind(aside.prompt));
    if (this.#aside !== aside || !isFree() || (isElsewhere && !goesOn)) return;
    this.#aside = undefined;
    if (isElsewhere) return;
    this.#options.terminal.write(aside.keys);
    this.#begun = aside.keys;
  }

  /** What the person has typed meanwhile was for the program that ran, such as a pager. */
  async #standsBehind(prompt: string): Promise<boolean> {
    const { typist, output, settle } = this.#options;
    const screen = this.#draw(output());
    await typist.until(() => screen.isRead, settle.atMost);
    return isEmptyLine(screen, prompt);
  }

  #draw(output: string): Screen {
    const { cols, rows } = this.#options.terminal;
    const screen = new Screen({ cols, rows });
    screen.write(output);
    return screen;
  }
}
