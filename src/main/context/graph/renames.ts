import { entriesOf, type Git } from './gitPaths.ts';

const COMMIT_LIMIT = 500;

/**
 * The name that a file has today, by each that it had since that commit and no file has any more. The difference itself tells
 * of the way back to another branch, where no commit takes the new name away.
 */
export const renamedSince = async (
  commit: string,
  { workspacePath, known }: { workspacePath: string; known: ReadonlySet<string> },
  git: Git,
  signal?: AbortSignal,
): Promise<Map<string, string>> => {
  const options = ['-z', '--relative', '--name-status', '-M', '--diff-filter=RD'];
  const [log, difference] = await Promise.all([
    git(['log', `-${COMMIT_LIMIT}`, '--format=', ...options, `${commit}..HEAD`], workspacePath, signal),
    git(['diff', ...options, commit, 'HEAD'], workspacePath, signal),
  ]);
  /** What became of each name later; null for a file that was deleted. The latest commits come first. */
  const later = new Map<string, string | null>();
  const entries = [...entriesOf(log), ...entriesOf(difference)].values();
  for (const status of entries) {
    const before = entries.next().value!;
    const after = status === 'D' ? null : entries.next().value!;
    if (later.has(before)) continue;
    later.set(before, after !== null && later.has(after) ? later.get(after)! : after);
  }
  return new Map(
    [...later].flatMap(([path, today]) => (today && known.has(today) && !known.has(path) ? [[path, today]] : [])),
  );
};
