/** What git says of files. Paths come between NULs, as printed ones are quoted; each counts from the folder asked. */
import { lstat } from 'node:fs/promises';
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

/** Files that are too large to be read for their version, or no files at all, have none that is not committed. */
const MOST_BYTES = 16 * 1024 * 1024;

/**
 * The versions of each file that somebody who works in these folders may know: what is committed there, and what lies there.
 * The paths must lie within the folders. null for a file that is in none of them.
 */
export const versionsIn = async (
  folders: readonly string[],
  paths: readonly string[],
  git: Git,
): Promise<Map<string, string | null>> => {
  if (paths.length === 0) return new Map();
  const found = await Promise.all(
    [...new Set(folders)].map(async (folder) => {
      const isReadable = (path: string) =>
        lstat(join(folder, path)).then(
          (file) => file.isFile() && file.size <= MOST_BYTES,
          () => false,
        );
      const readable = await Promise.all(paths.map(isReadable));
      const present = paths.filter((_path, place) => readable[place]);
      const [tree, hashes] = await Promise.all([
        git(['ls-tree', '-l', '-z', 'HEAD', '--', ...paths], folder),
        present.length > 0 ? git(['hash-object', '--no-filters', '--', ...present], folder) : null,
      ]);
      const onDisk = hashes?.trim().split('\n') ?? [];
      return [
        ...Array.from(parseTree(tree), ([path, { hash }]) => [path, hash] as const),
        ...present.flatMap((path, place) => (onDisk[place] ? [[path, onDisk[place]] as const] : [])),
      ];
    }),
  );
  const versions = Map.groupBy(found.flat(), ([path]) => path);
  return new Map(paths.map((path) => [path, joinVersions(versions.get(path)?.map(([, hash]) => hash) ?? [])]));
};

const MOST_WORKTREES = 16;

/** The project's folder in each worktree of its repository. */
export const projectFoldersOf = async (workspacePath: string, git: Git): Promise<string[]> => {
  const listed = entriesOf(await git(['worktree', 'list', '--porcelain', '-z'], workspacePath));
  const prefix = (await revParse('--show-prefix', workspacePath, git)) ?? '';
  return listed
    .flatMap((line) => (line.startsWith('worktree ') ? [join(line.slice('worktree '.length), prefix)] : []))
    .slice(0, MOST_WORKTREES);
};

/** Those of the files that git is told to ignore. */
export const ignoredAmong = async (paths: readonly string[], folder: string): Promise<Set<string>> => {
  const ask = ['--no-literal-pathspecs', 'check-ignore', '-z', '--stdin'];
  return new Set(entriesOf(await lookWithGit(folder, ask, { input: paths.join('\0') }).catch(() => null))); // it fails on none
};

/** Those of the files that lie in none of the folders. */
export const missingFrom = async (folders: readonly string[], paths: readonly string[]): Promise<string[]> => {
  const missing: string[] = [];
  for (const path of paths) {
    const found = await Promise.allSettled(folders.map((folder) => lstat(join(folder, path))));
    if (found.every(({ status }) => status === 'rejected')) missing.push(path);
  }
  return missing;
};

/** As the store keeps them. */
export const joinVersions = (versions: readonly (string | null | undefined)[]): string | null =>
  [...new Set(versions.flatMap((version) => version?.split(' ') ?? []))].join(' ') || null;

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
export const MAX_TOUCHED_FILES = 1000;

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
