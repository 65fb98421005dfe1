/** What the last commits did to which files. */
import { entriesOf, type Git } from './gitPaths.ts';

const COMMIT_LIMIT = 500;

interface FileChange {
  path: string;
  /** Its name before, when the commit gave it another one. */
  from: string | null;
  isDeletion: boolean;
}

/** The changes of each commit, the latest first. */
export type History = readonly (readonly FileChange[])[];

export const readHistory = async (workspacePath: string, git: Git, signal?: AbortSignal): Promise<History> => {
  // Each commit begins with a slash, as no path does.
  const options = ['-z', '--relative', '--name-status', '-M', '--pretty=format:/'];
  const log = await git(['log', `-${COMMIT_LIMIT}`, ...options], workspacePath, signal);
  return `\0${log ?? ''}`.split(/\0\/\n?/).map((commit) => {
    const entries = entriesOf(commit).values();
    const changes: FileChange[] = [];
    for (const status of entries) {
      const from = status.startsWith('R') ? entries.next().value! : null;
      changes.push({ path: entries.next().value!, from, isDeletion: status === 'D' });
    }
    return changes;
  });
};

/** The name that a file has today, by each that it had and no file has any more. */
export const renamedFiles = (history: History, known: ReadonlySet<string>): Map<string, string> => {
  /** What became of each name later; null for a file that was deleted. */
  const later = new Map<string, string | null>();
  for (const { path, from, isDeletion } of history.flat()) {
    const before = isDeletion ? path : from;
    if (before === null || later.has(before)) continue;
    later.set(before, isDeletion ? null : later.has(path) ? later.get(path)! : path);
  }
  return new Map(
    [...later].flatMap(([path, today]) => (today && known.has(today) && !known.has(path) ? [[path, today]] : [])),
  );
};
