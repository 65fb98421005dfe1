/** Who reads what is typed into a terminal, as the system knows it. Where it does not tell, as outside Linux: null. */
import { readFile } from 'node:fs/promises';
import { run } from '../common/run.ts';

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

const TIMEOUT_MS = 5000;

/** How the terminal of `pid` hands over keys. To start a program holds up all panes, on a busy machine for 30 ms. */
export const keyModeOf = async (pid: number): Promise<KeyMode | null> => {
  if (process.platform !== 'linux') return null;
  const { ok, stdout } = await run('stty', ['-F', `/proc/${pid}/fd/0`, '-a'], { timeoutMs: TIMEOUT_MS });
  const flags = new Set(stdout.split(/\s+/));
  return ok ? { byKey: flags.has('-icanon'), isHidden: flags.has('-echo') } : null;
};
