import { execFile } from 'node:child_process';
import { promisify } from 'node:util';

const runFile = promisify(execFile);

/** Runs git in a folder and gives its output. Fails with what git said. */
export const git = async (folder: string, ...args: string[]): Promise<string> => {
  try {
    // Git enters the folder itself: as our `cwd`, a missing one would read as a missing git.
    const { stdout } = await runFile('git', ['-C', folder, ...args], { maxBuffer: Infinity, windowsHide: true });
    return stdout;
  } catch (error) {
    const { stdout = '', stderr = '', message } = error as { stdout?: string; stderr?: string; message: string };
    // Conflicts are told on standard output.
    throw new Error([stderr.trim(), stdout.trim()].filter(Boolean).join('\n') || message, { cause: error });
  }
};

/** A changed path stands in each list that fits. Paths count from the root of the repository. */
export type GitStatus = {
  branch: string;
  ahead: number;
  behind: number;
  staged: string[];
  modified: string[];
  created: string[]; // also those that git doesn't track yet
  deleted: string[];
  conflicted: string[];
};

export const gitStatus = async (folder: string, ...paths: string[]): Promise<GitStatus> => {
  const options = ['--porcelain=v2', '--branch', '-z', '--no-renames', '--untracked-files=normal'];
  const output = await git(folder, 'status', ...options, '--', ...paths);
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
