/** An app that was started from a menu lacks the folders that the user's shell adds to the PATH, and so most CLIs. */
import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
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

/** Adds to our own PATH, which all programs that we start inherit. Never rejects. */
export const hydrateShellPath = async (timeoutMs?: number): Promise<void> => {
  if (process.platform === 'win32') return;
  const fromShell = await shellPath(timeoutMs).catch(() => '');
  const folders = [process.env.PATH ?? '', fromShell].flatMap((path) => path.split(delimiter)).filter(Boolean);
  process.env.PATH = [...new Set([...folders, ...commonBinDirs().filter((dir) => existsSync(dir))])].join(delimiter);
};
