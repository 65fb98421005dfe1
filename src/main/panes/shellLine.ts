/** What the person has begun to type in a shell makes room for another line, and comes back behind that. */
import type { Terminal } from './pty.ts';
import { readsCommand, looksLikeShellPrompt } from './detect.ts';
import type { Screen } from './screen.ts';
import type { Typist } from './typist.ts';

/** Ctrl-U, in each shell and in the terminal itself. For a text of several lines, some want it more than once. */
const CLEAR = '\x15';
const MOST_CLEARS = 20;
/** Ctrl-Y brings back all that those have taken, but the simplest shells don't know it. */
const BRING_BACK = '\x19';

/** They show shells of their own. */
const WITH_SHELLS = /^(?:tmux|screen)\b/;

/** Whether Ctrl-U clears a line there: to an editor or a menu, it may mean anything. */
export const hasLine = async (terminal: Pick<Terminal, 'foreground' | 'keyMode'>, output: string): Promise<boolean> => {
  if (readsCommand(output)) return true;
  const [program, mode] = await Promise.all([terminal.foreground(), terminal.keyMode()]);
  if (!program || !mode || WITH_SHELLS.test(program.name)) return looksLikeShellPrompt(output);
  return program.isOwn || !mode.byKey;
};

export interface ClearedLine {
  /** The keys that bring it back. */
  keys: string;
  /** Nothing is left behind the cursor. */
  isWhole: boolean;
}

/** Answers undefined when nothing stood there. */
export const clearLine = async (
  write: (keys: string) => void,
  screen: Screen,
  typist: Typist,
  settle: { quiet: number; atMost: number },
): Promise<ClearedLine | undefined> => {
  const look = () => ({ row: screen.cursorRow, text: screen.aroundCursor[0] });
  // What a shell shows at the end of the row stands further off.
  const goesOnBehind = () => /^ ?\S/.test(screen.aroundCursor[1]);
  await typist.until(() => screen.isRead, settle.atMost);
  const [typed, wentOn] = [look(), goesOnBehind()];
  let now = typed;
  for (let presses = 0; presses < MOST_CLEARS; presses++) {
    const before = now;
    const hasChanged = () => look().row !== before.row || look().text !== before.text;
    write(CLEAR);
    await typist.until(hasChanged, settle.quiet * 2);
    if (!hasChanged()) break;
    await typist.silence(settle);
    now = look();
  }
  if (now === typed) return undefined;
  const isWhole = !goesOnBehind();
  const isSeen = now.row === typed.row && typed.text.startsWith(now.text) && !(wentOn && isWhole);
  return { keys: isSeen ? typed.text.slice(now.text.length) : BRING_BACK, isWhole };
};
