/** Finding a program and starting it, whatever the system. */
import { constants } from 'node:fs';
import { access, stat } from 'node:fs/promises';
import { execFile } from 'node:child_process';
import { delimiter, join, resolve } from 'node:path';

/** The first executable file of that name on the PATH. An empty entry stands for the working folder. */
export const resolveOnPath = async (
  bin: string,
  path = process.env.PATH ?? '',
  cwd = process.cwd(),
): Promise<string | null> => {
  const candidates = bin.includes('/')
    ? [resolve(cwd, bin)]
    : path.split(delimiter).map((folder) => join(resolve(cwd, folder), bin));
  for (const candidate of candidates) {
    if (await isProgram(candidate)) return candidate;
  }
  return null;
};

export const commandExists = async (bin: string): Promise<boolean> =>
  (await (process.platform === 'win32' ? searchOnWindows(bin) : resolveOnPath(bin))) !== null;

const isProgram = async (path: string) => {
  try {
    if (!(await stat(path)).isFile()) return false; // a folder can be "executable" too
    await access(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
};

const WINDOWS_SEARCH_MS = 3000;
const foundOnWindows = new Map<string, Promise<string | null>>();

/** The full path of a program on Windows, searched once for each name; elsewhere the name itself. */
export const resolveExecutable = (bin: string): Promise<string | null> => {
  if (process.platform !== 'win32') return Promise.resolve(bin);
  let found = foundOnWindows.get(bin);
  if (!found) foundOnWindows.set(bin, (found = searchOnWindows(bin)));
  return found.then((path) => {
    if (!path) foundOnWindows.delete(bin); // it may be installed later
    return path;
  });
};

export const searchOnWindows = (bin: string) =>
  new Promise<string | null>((done) => {
    execFile('where.exe', [bin], { timeout: WINDOWS_SEARCH_MS, windowsHide: true }, (error, stdout) =>
      done(error ? null : stdout.split(/\r?\n/)[0]!.trim() || null),
    );
  });

export interface ProgramCommand {
  file: string;
  args: string[];
  /** The arguments are quoted already and must reach the program as they stand (Windows only). */
  verbatim: boolean;
}

/** What to start for a program name. A script (.cmd, .bat) on Windows runs through the command interpreter. */
export const commandFor = async (bin: string, args: readonly string[]): Promise<ProgramCommand> => {
  const direct = { file: bin, args: [...args], verbatim: false };
  if (process.platform !== 'win32') return direct;
  const path = await resolveExecutable(bin);
  if (!path) return direct;
  return /\.(?:cmd|bat)$/i.test(path) ? scriptCommand(path, args, process.env.ComSpec) : { ...direct, file: path };
};

/** Exported for its test, which no other system could run. */
export const scriptCommand = (path: string, args: readonly string[], interpreter = ''): ProgramCommand => ({
  file: interpreter || 'cmd.exe',
  args: ['/d', '/s', '/c', `"${[escapeMeta(path), ...args.map(escapeArgument)].join(' ')}"`],
  verbatim: true,
});

const escapeMeta = (text: string) => text.replace(/[()\][%!^"`<>&|;, *?]/g, '^$&');

/**
 * Quotes an argument for the program at the end of the line, then hides it from the interpreter twice: once for this
 * command, once for the line in which the script hands its arguments on. A line break would end the command.
 */
const escapeArgument = (argument: string) => {
  const quoted = argument
    .replace(/[\r\n]+/g, ' ')
    .replace(/(\\*)"/g, '$1$1\\"')
    .replace(/(\\*)$/, '$1$1');
  return escapeMeta(escapeMeta(`"${quoted}"`));
};
