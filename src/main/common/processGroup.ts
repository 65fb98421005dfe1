/** Ends programs together with everything that they started. */
import { execFile, spawn } from 'node:child_process';
import type { Socket } from 'node:net';

const isWindows = process.platform === 'win32';

/** How long a program has between the polite and the forced end. */
export const KILL_GRACE_MS = 2000;

/** Signals the process group that `pid` leads; false when it is gone. */
export const signalGroup = (pid: number, signal: NodeJS.Signals | 0): boolean => {
  try {
    if (isWindows) {
      process.kill(pid, 0);
      if (signal) execFile('taskkill', ['/T', '/F', '/PID', String(pid)], { windowsHide: true }, () => {});
    } else {
      process.kill(-pid, signal);
    }
    return true;
  } catch (error) {
    // A group in which something runs as another user, such as sudo, is there all the same.
    return (error as NodeJS.ErrnoException).code === 'EPERM';
  }
};

/** Groups that may still run. The app takes them with it, since the timers of their forced end die with it. */
const groups = new Set<number>();
let heir: Socket | undefined;

export const trackGroup = (pid: number): void => {
  groups.add(pid);
  if (!heir) {
    process.once('exit', () => groups.forEach((left) => signalGroup(left, 'SIGKILL')));
    if (!isWindows) heir = startHeir();
  }
  heir?.write(`${[...groups].join(' ')}\n`);
};

/** Never signal this group again: its number may soon belong to somebody else. */
export const forgetGroup = (pid: number): void => {
  if (groups.delete(pid)) heir?.write(`${[...groups].join(' ')}\n`);
};

/**
 * Ends the groups when the app was killed and could not: a CLI without a terminal would work on, and cost money. Each
 * line that it reads names the groups that there are; after the last one it does its work. A shell takes 1 MB.
 */
const HEIR = `
  groups= left= # else they would come from the environment
  while read -r line; do groups=$line; done
  for group in $groups; do kill -s TERM -- "-$group" && left="$left $group"; done
  [ "$left" ] && sleep 1
  for group in $left; do kill -s KILL -- "-$group"; done
`;

const startHeir = (): Socket => {
  const child = spawn('/bin/sh', ['-c', HEIR], { cwd: '/', detached: true, stdio: ['pipe', 'ignore', 'ignore'] });
  child.on('error', () => {}); // there is always a shell; without one, only this is missing
  child.unref();
  const input = child.stdin as Socket;
  input.on('error', () => {});
  return input.unref();
};
const isTracked = (pid: number): boolean => groups.has(pid);

/**
 * Asks the group to end, and ends it by force when it has not after `graceMs`. An interactive shell ignores SIGTERM,
 * or dies of it and leaves the programs in its background; to SIGHUP, sent by closing terminals, it ends them first.
 */
export const killTree = (
  pid: number,
  signal: 'SIGTERM' | 'SIGHUP' = 'SIGTERM',
  graceMs: number = KILL_GRACE_MS,
): void => {
  if (!isTracked(pid)) return;
  signalGroup(pid, signal);
  setTimeout(() => {
    if (!isTracked(pid)) return;
    signalGroup(pid, 'SIGKILL');
    forgetGroup(pid);
  }, graceMs).unref();
};
