/**
 * Opens a folder inside a private home without ever following a link. The agent could have put one there, and what
 * lies behind it would then be copied into the user's home or deleted.
 */
import { constants, existsSync } from 'node:fs';
import { type FileHandle, lstat, open, realpath } from 'node:fs/promises';
import { join } from 'node:path';

/** A folder in which nothing may be touched any more. */
export class LevelNotOurs extends Error {
  readonly at: string;
  readonly why: string;

  constructor(at: string, why: string) {
    super(`${at} ${why}`);
    this.at = at;
    this.why = why;
  }
}

export interface OpenLevel {
  path: string;
  /** Leads to the folder that was opened, even after another one has taken its place; where the system offers that. */
  via: string;
  /** Where `path` must lead. */
  expected: string;
  dev: number;
  ino: number;
  close(): Promise<void>;
}

const hasProcFd = process.platform === 'linux' && existsSync('/proc/self/fd');
const viaOf = (handle: FileHandle, path: string) => (hasProcFd ? `/proc/self/fd/${handle.fd}` : path);

/** `homeReal` is the home's path without links. Throws `LevelNotOurs`, or what the system says of a missing folder. */
export const openLevel = async (home: string, homeReal: string, priv: string): Promise<OpenLevel> => {
  const names = priv.split('/').filter((name) => name && name !== '.');
  let path = home;
  let held = await openFolder(home, home);
  try {
    for (const name of names) {
      const parent = held;
      path = join(path, name);
      held = await openFolder(join(viaOf(parent, join(path, '..')), name), path);
      await parent.close();
    }
    const { dev, ino } = await held.stat();
    const expected = join(homeReal, ...names);
    const level = { path, via: viaOf(held, path), expected, dev, ino, close: () => held.close() };
    if (!(await levelStillOurs(level))) throw new LevelNotOurs(path, `does not resolve to ${expected}`);
    return level;
  } catch (error) {
    await held.close();
    throw error;
  }
};

/** `path` is the folder's name in messages. */
const openFolder = async (target: string, path: string): Promise<FileHandle> => {
  // eslint-disable-next-line no-bitwise
  const flags = constants.O_RDONLY | constants.O_DIRECTORY | constants.O_NOFOLLOW;
  let handle: FileHandle;
  try {
    handle = await open(target, flags);
  } catch (error) {
    const found = await lstat(target).catch(() => null);
    if (found?.isSymbolicLink()) throw new LevelNotOurs(path, 'is a symlink');
    if (found && !found.isDirectory()) throw new LevelNotOurs(path, 'is not a directory');
    throw error;
  }
  const found = await handle.stat();
  const why = !found.isDirectory()
    ? 'is not a directory'
    : process.getuid && found.uid !== process.getuid()
      ? 'belongs to another user'
      : null;
  if (why === null) return handle;
  await handle.close();
  throw new LevelNotOurs(path, why);
};

/** Whether the path still leads to the folder that was opened. */
export const levelStillOurs = async ({ path, expected, dev, ino }: OpenLevel): Promise<boolean> => {
  try {
    const found = await lstat(path);
    return found.isDirectory() && found.dev === dev && found.ino === ino && (await realpath(path)) === expected;
  } catch {
    return false;
  }
};
