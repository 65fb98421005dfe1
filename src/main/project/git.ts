import { spawn } from 'node:child_process';
import { forgetGroup, killTree, trackGroup } from '../common/processGroup.ts';

/**
 * Settings by which a repository has git start programs for hardly any reason: `core.fsmonitor` already for `ls-files`.
 * And an ordinary clone can hold a bare repository in a subfolder, with settings that nobody has looked at.
 */
const SAFE_SETTINGS = ['-c', 'core.fsmonitor=false', '-c', 'safe.bareRepository=explicit'];
/** Else git replaces untracked files in submodules without a word when it switches branches. */
const ONE_REPOSITORY = ['-c', 'submodule.recurse=false'];

interface GitOptions {
  /** Ends git with its hooks and helpers; the call then fails with the signal's reason. */
  signal?: AbortSignal | undefined;
  timeoutMs?: number;
  /** Characters. With more, or after that time, git is ended and the call fails. */
  maxOutput?: number;
  env?: NodeJS.ProcessEnv;
  input?: string;
  /** With "latin1", each character of the output is one byte. */
  encoding?: BufferEncoding;
}

/** Its message is what git said. */
export class GitError extends Error {
  readonly exitCode: number | null;

  constructor(message: string, exitCode: number | null) {
    super(message);
    this.exitCode = exitCode;
  }
}

/**
 * Runs git in a folder and gives its output. Fails with what git said. Git has no terminal, so a question (a password, the
 * passphrase of a key) fails at once instead of waiting where nobody looks.
 */
export const runGit = (folder: string, args: readonly string[], options: GitOptions = {}): Promise<string> =>
  new Promise((resolve, reject) => {
    const { timeoutMs, maxOutput = Infinity, input, encoding = 'utf8' } = options;
    const tooMuch = new AbortController();
    const tooLate = timeoutMs === undefined ? undefined : AbortSignal.timeout(timeoutMs);
    const signal = AbortSignal.any([options.signal, tooLate, tooMuch.signal].filter((one) => one !== undefined));
    signal.throwIfAborted();
    // Git enters the folder itself: as our `cwd`, a missing one would read as a missing git.
    const child = spawn('git', ['-C', folder, ...SAFE_SETTINGS, ...ONE_REPOSITORY, ...args], {
      env: { ...process.env, ...options.env, GIT_TERMINAL_PROMPT: '0', LANGUAGE: 'en' }, // models read what it says
      stdio: 'pipe',
      detached: process.platform !== 'win32',
      windowsHide: true,
    });
    child.on('error', reject);
    const { pid } = child;
    if (pid === undefined) return;
    trackGroup(pid);
    child.stdin.on('error', () => {}).end(input); // git may end before it has read all

    let [stdout, stderr] = ['', ''];
    child.stdout.setEncoding(encoding).on('data', (text: string) => {
      stdout += text;
      if (stdout.length > maxOutput) tooMuch.abort(new Error(`git said more than ${maxOutput} characters`));
    });
    child.stderr.setEncoding('utf8').on('data', (text: string) => (stderr += text));
    const end = () => {
      killTree(pid);
      // What has left the group may hold the pipes for ever.
      child.stdout.destroy();
      child.stderr.destroy();
    };
    signal.addEventListener('abort', end);
    child.on('close', (code, ending) => {
      signal.removeEventListener('abort', end);
      if (signal.aborted) return reject(signal.reason);
      forgetGroup(pid);
      if (code === 0) return resolve(stdout);
      const said = [stderr.trim(), stdout.trim()].filter(Boolean).join('\n'); // conflicts are told on standard output
      reject(new GitError(said || `git ${commandOf(args)} ended with ${code ?? ending}`, code));
    });
  });

const commandOf = (args: readonly string[]) => args.find((arg, at) => !arg.startsWith('-') && args[at - 1] !== '-c');

export const git = (folder: string, ...args: string[]): Promise<string> => runGit(folder, args);

/** By the two in the middle, git checks the signatures of commits with a program that the repository names. */
const LOOK_SETTINGS = [
  'core.hooksPath=/dev/null',
  'log.showSignature=false',
  'format.pretty=medium',
  'core.quotePath=false', // else "ação.txt" is "a\303\247\303\243o.txt" to whoever reads it
];

/** These read the contents of files, each through its filter. A submodule has filters of its own; whether its commit has changed is seen all the same. */
const COMPARING: Record<string, string[]> = {
  status: ['--ignore-submodules=dirty'],
  diff: ['--ignore-submodules=dirty', '--no-ext-diff', '--no-textconv'],
};

/**
 * Runs a command that only reads, so that no program starts which the repository names: no hook, no filter, and no helper
 * that would fetch what a partial clone lacks. Whoever opens a stranger's folder has agreed to none of them.
 */
export const lookWithGit = async (folder: string, args: readonly string[], options: GitOptions = {}) => {
  const [command, ...rest] = args;
  const comparing = COMPARING[command!];
  // Without the optional locks, `status` never takes the index away from an agent's commit, and no hook hears of it.
  const look = ['--literal-pathspecs', '--no-optional-locks', ...LOOK_SETTINGS.flatMap((one) => ['-c', one])];
  if (comparing) look.push(...(await withoutOwnFilters(folder, options)));
  const run = [...look, command!, ...(comparing ?? []), ...rest];
  return runGit(folder, run, { ...options, env: { GIT_ALLOW_PROTOCOL: 'none' } });
};

const PERSONS_SCOPES = ['system', 'global', 'command'];

/** Switches off the filters that the repository's own settings define. Those of the person, such as git-lfs, stay. */
const withoutOwnFilters = async (folder: string, options: GitOptions): Promise<string[]> => {
  // As git will use them: a file of settings can bring in another one, on conditions that only git knows.
  const listed = await runGit(folder, ['config', '--list', '--show-scope', '--name-only', '-z'], options);
  const fields = listed.split('\0');
  const keys = fields.filter((_, place) => place % 2 === 1 && !PERSONS_SCOPES.includes(fields[place - 1]!));
  // Git-lfs runs these as well, and without them it takes unchanged files for changed ones.
  const extension = keys.find((key) => key.startsWith('lfs.extension.'));
  if (extension)
    throw new Error(`The project's git settings name a program for git-lfs, which may do harm: ${extension}`);
  const filters = keys.filter((key) => key.startsWith('filter.'));
  return [...new Set(filters.map((key) => key.slice(0, key.lastIndexOf('.'))))].flatMap((name) => {
    // Only what no command line can switch off has such a name.
    if (name.includes('=')) throw new Error(`The project's git settings have a filter with an odd name: ${name}`);
    return ['clean', 'process'].flatMap((part) => ['-c', `${name}.${part}=`]).concat('-c', `${name}.required=false`);
  });
};

/** A changed path stands in each list that fits. Paths count from the root of the repository. */
type GitStatus = {
  branch: string;
  ahead: number;
  behind: number;
  staged: string[];
  modified: string[];
  created: string[]; // also those that git doesn't track yet
  deleted: string[];
  conflicted: string[];
};

const STATUS = ['status', '--porcelain=v2', '--branch', '-z', '--no-renames', '--untracked-files=normal'];

/** Tracked files that have changed, staged or not. */
export const modifiedFiles = async (folder: string): Promise<string[]> =>
  parseStatus(await git(folder, '--no-optional-locks', ...STATUS, '--untracked-files=no')).modified; // also on a full disk

/** Runs no program of the repository's: see `lookWithGit`. */
export const lookAtStatus = async (folder: string): Promise<GitStatus> =>
  parseStatus(await lookWithGit(folder, STATUS));

export interface FileChange {
  path: string;
  isUntracked: boolean;
  isConflicted: boolean;
  isSubmodule: boolean;
  /** A submodule in which nothing has changed, but files lie that it does not track, such as those of a build. */
  hasLeftovers: boolean;
}

/** Where the path begins in a line of the status, by the line's kind. */
const PATH_AT: Record<string, number> = { '1': 8, u: 10, '?': 1 };

/** Each changed path once. */
export const gitChanges = async (folder: string, ...paths: string[]): Promise<FileChange[]> => {
  const changes = new Map<string, FileChange>();
  const output = await git(folder, '--no-optional-locks', ...STATUS, '--', ...paths);
  for (const entry of output.split('\0')) {
    const fields = entry.split(' ');
    const [kind = '', state = '', submodule = ''] = fields;
    if (!PATH_AT[kind]) continue;
    const path = fields.slice(PATH_AT[kind]).join(' ');
    changes.set(path, {
      path,
      isUntracked: kind === '?',
      isConflicted: kind === 'u',
      isSubmodule: kind === '1' && submodule.startsWith('S'),
      hasLeftovers: kind === '1' && state === '.M' && submodule === 'S..U',
    });
  }
  return [...changes.values()];
};

const parseStatus = (output: string): GitStatus => {
  const status: GitStatus = {
    branch: '',
    ahead: 0,
    behind: 0,
    staged: [],
    modified: [],
    created: [],
    deleted: [],
    conflicted: [],
  };
  for (const entry of output.split('\0')) {
    const fields = entry.split(' ');
    const [kind, state = ''] = fields;
    if (kind === '#' && state === 'branch.head') status.branch = fields.slice(2).join(' ');
    if (kind === '#' && state === 'branch.ab') {
      [status.ahead, status.behind] = [Math.abs(Number(fields[2])), Math.abs(Number(fields[3]))];
    }
    if (kind === '?') status.created.push(entry.slice(2));
    if (kind === 'u') status.conflicted.push(fields.slice(10).join(' '));
    if (kind === '1') {
      const path = fields.slice(8).join(' ');
      if (!state.startsWith('.')) status.staged.push(path);
      if (/[MT]/.test(state)) status.modified.push(path);
      if (state.includes('A')) status.created.push(path);
      if (state.includes('D')) status.deleted.push(path);
    }
  }
  return status;
};
