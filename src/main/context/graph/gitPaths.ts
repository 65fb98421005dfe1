/** What git says of files. Paths come between NULs, as printed ones are quoted; each counts from the folder asked. */
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ContextTouchedFile } from '@halvek/shared/domain/contextEngine/knowledge';
import { lookWithGit } from '../../project/git.ts';

/** Gives git's output, or null when it has failed: without git, or outside a repository, there is just less to learn. */
export type Git = (args: string[], folder: string, signal?: AbortSignal) => Promise<string | null>;

export const defaultGit: Git = (args, folder, signal) =>
  lookWithGit(folder, args, { signal, timeoutMs: 30_000, maxOutput: 16 * 1024 * 1024 }).catch(() => null);

export const entriesOf = (output: string | null): string[] => output?.split('\0').filter(Boolean) ?? [];

/** One line of `rev-parse`. */
export const revParse = async (what: string, folder: string, git: Git): Promise<string | null> =>
  (await git(['rev-parse', what], folder))?.replace(/\n$/, '') ?? null;

/** The files in the output of `ls-tree -l -z`. */
export const parseTree = (output: string | null): Map<string, { hash: string; size: number }> => {
  const blobs = new Map<string, { hash: string; size: number }>();
  for (const entry of entriesOf(output)) {
    const [, hash, size, path] = /^\d+ blob ([\da-f]+) +(\d+)\t(.+)$/s.exec(entry) ?? [];
    if (hash && path) blobs.set(path, { hash, size: Number(size) });
  }
  return blobs;
};

export const UNCOMMITTED = 'size:';

/** What tells the present version of each file from others. The paths must lie within the workspace. */
export const blobHashes = async (workspacePath: string, paths: readonly string[], git: Git) => {
  const committed = parseTree(
    paths.length ? await git(['ls-tree', '-l', '-z', 'HEAD', '--', ...paths], workspacePath) : '',
  );
  const onDisk = (path: string) =>
    stat(join(workspacePath, path)).then(
      ({ size, mtimeMs }) => `${UNCOMMITTED}${size}:${Math.floor(mtimeMs)}`,
      () => null,
    );
  return new Map(
    await Promise.all(paths.map(async (path) => [path, committed.get(path)?.hash ?? (await onDisk(path))] as const)),
  );
};

/** Of `status --porcelain -z`, from the top of the repository. A renamed file has its new name. */
export const parsePorcelainPaths = (output: string | null): string[] => {
  const entries = entriesOf(output).values();
  const paths: string[] = [];
  for (const entry of entries) {
    paths.push(entry.slice(3));
    if (/[RC]/.test(entry.slice(0, 2))) entries.next(); // the old name
  }
  return paths;
};

/** More are no agent's edits but what it has installed or built; git names those that it tracks first. */
const MAX_TOUCHED_FILES = 1000;

/** The files below a folder that are changed and not committed. */
export const touchedFiles = async (cwd: string, git: Git): Promise<ContextTouchedFile[]> => {
  const [prefix, status, diff] = await Promise.all([
    revParse('--show-prefix', cwd, git),
    git(['status', '--porcelain', '-z', '-uall', '--', '.'], cwd),
    git(['diff', '--name-only', '-z', '--relative'], cwd),
  ]);
  const paths = new Set([...parsePorcelainPaths(status).map((path) => path.slice(prefix?.length)), ...entriesOf(diff)]);
  return [...paths].slice(0, MAX_TOUCHED_FILES).map((path) => ({ path, mode: 'write' }));
};
