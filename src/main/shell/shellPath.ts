/** An app that was started from a menu lacks the folders that the user's shell adds to the PATH, and so most CLIs. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, isAbsolute, join } from 'node:path';
import { run } from '../common/run.ts';

const BEGIN = '__EVU_PATH_BEGIN__';
const END = '__EVU_PATH_END__';
const SHELL_TIMEOUT_MS = 5000;

/** Where installers put programs without telling the shell. */
export const commonBinDirs = (home = homedir()): string[] => [
  join(home, '.local/bin'),
  '/usr/local/bin',
  '/opt/homebrew/bin',
  ...['.npm-global/bin', '.bun/bin', '.deno/bin', '.cargo/bin', '.claude/local', 'bin'].map((dir) => join(home, dir)),
];

/** The PATH of the login shell; empty when the shell does not say. Rejects when it fails or takes too long. */
export const shellPath = async (timeoutMs = SHELL_TIMEOUT_MS): Promise<string> => {
  const shell = process.env.SHELL || '/bin/bash';
  const command = `printf '%s%s%s' "${BEGIN}" "$PATH" "${END}"`;
  const { ok, ended, stdout, error } = await run(shell, ['-lic', command], { timeoutMs });
  if (!ok) throw error ?? new Error(`${shell} did not tell its PATH (${ended})`);
  return new RegExp(`${BEGIN}(.*?)${END}`, 's').exec(stdout)?.[1]!.trim() ?? '';
};

/** Without relative folders: a project could put a program of its own in the place of the person's. */
const addToPath = (path: readonly string[]): string => {
  const folders = [process.env.PATH ?? '', ...path].flatMap((part) => part.split(delimiter)).filter(isAbsolute);
  return (process.env.PATH = [...new Set(folders)].join(delimiter));
};

/** An installer may have made one a moment ago. */
export const addCommonBinDirs = (): void => {
  if (process.platform !== 'win32') addToPath(commonBinDirs().filter((dir) => existsSync(dir)));
};

/** The login shell adds these as soon as they exist, the person's terminals only after the next login to the desktop. */
const addedAtLogin = () => ['.local/bin', 'bin'].map((dir) => join(homedir(), dir));

/**
 * Adds to our own PATH, which all programs that we start inherit. Answers the PATH without the folders that only we
 * look into: that of the person's own terminals, when asked at the start. Never rejects.
 */
export const hydrateShellPath = async (timeoutMs?: number): Promise<string> => {
  if (process.platform === 'win32') return process.env.PATH ?? '';
  const inherited = (process.env.PATH ?? '').split(delimiter);
  const path = addToPath([await shellPath(timeoutMs).catch(() => '')]).split(delimiter);
  addCommonBinDirs();
  return path.filter((dir) => inherited.includes(dir) || !addedAtLogin().includes(dir)).join(delimiter);
};
