/** Who reads what is typed into a terminal, as the system knows it. Where it does not tell: null. */
import { readFile } from 'node:fs/promises';

export interface Foreground {
  /** It is the program that the terminal was opened for. */
  isOwn: boolean;
  name: string;
}

/** The program that has the terminal of `pid`. */
export const foregroundOf = async (pid: number): Promise<Foreground | null> => {
  const stat = await readFile(`/proc/${pid}/stat`, 'utf8').catch(() => '');
  // The program's name stands in parentheses, and may hold blanks and parentheses itself.
  const [, , , , , leader] = stat.slice(stat.lastIndexOf(')') + 2).split(' ');
  if (!leader) return null;
  const name = await readFile(`/proc/${leader}/comm`, 'utf8').catch(() => ''); // the first of a pipe may have ended
  return { isOwn: Number(leader) === pid, name: name.trim() };
};

export interface KeyMode {
  /** The program gets each key, and shows it itself, as editors of lines and texts do, and ssh; else whole lines. */
  byKey: boolean;
  /** What is typed does not show. */
  isHidden: boolean;
}

/** Where the system's `termios` has the flags that are asked for here. */
const LAYOUTS: Partial<Record<NodeJS.Platform, { at: number; lines: number; echo: number }>> = {
  linux: { at: 12, lines: 0x2, echo: 0x8 },
  darwin: { at: 24, lines: 0x100, echo: 0x8 },
};
/** Larger than any `termios`. */
const state = Buffer.alloc(256);
const layout = LAYOUTS[process.platform];

const load = () => {
  const emitWarning = process.emitWarning.bind(process);
  process.emitWarning = () => {}; // that this is an experiment of Node's, in the terminal of whoever starts the app
  try {
    const { dlopen } = process.getBuiltinModule('node:ffi');
    return dlopen(null, { tcgetattr: { arguments: ['int32', 'buffer'], return: 'int32' } }).functions.tcgetattr;
  } catch {
    return null; // this Node was built without it: the screen has to tell
  } finally {
    process.emitWarning = emitWarning;
  }
};
let read: ReturnType<typeof load> | undefined;

/** How the terminal behind `fd` hands over keys now. It takes 0.01 ms; to start `stty` held up all panes. */
export const keyModeOf = (fd: number): KeyMode | null => {
  if (!layout) return null;
  if (read === undefined) read = load();
  if (read?.(fd, state) !== 0) return null;
  const flags = state.readUInt32LE(layout.at);
  return { byKey: (flags & layout.lines) === 0, isHidden: (flags & layout.echo) === 0 };
};
