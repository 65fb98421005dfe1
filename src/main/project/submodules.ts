/** Git leaves submodules empty in a new worktree, and at their old commit after a merge. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runGit } from './git.ts';

export interface Alignment {
  /** Another checkout of the repository. Commits come from there, as they may never have been pushed. */
  source: string;
  /**
   * The user's commits before a merge: their own, and the tip of another branch that was checked out for it. Their submodules
   * move only from where these have them. Empty in a new worktree.
   */
  before: readonly string[];
  /** Which of the empty submodules it fills as well, if `source` has them checked out. */
  fills: (path: string) => boolean;
}

const isCheckedOut = (folder: string) => existsSync(join(folder, '.git'));

/**
 * Brings the submodules of a checkout, and theirs, to their recorded commits. Returns those for which another one is recorded
 * now, and which stay where the user has them.
 */
export const alignSubmodules = async (
  top: string,
  { source, before, fills }: Alignment,
  signal: AbortSignal | undefined,
): Promise<string[]> => {
  const kept: string[] = [];
  if (!existsSync(join(top, '.gitmodules'))) return kept;
  const git = async (folder: string, ...args: string[]) => (await runGit(folder, args, { signal })).trim();

  for (const entry of (await git(top, 'ls-files', '--stage', '-z')).split('\0')) {
    const [, commit, path] = /^160000 (\w+) 0\t(.+)$/s.exec(entry) ?? [];
    if (!commit || !path) continue;
    const [here, there] = [join(top, path), join(source, path)];
    const isEmpty = !isCheckedOut(here);
    const isWanted = fills(path);
    if (isEmpty) {
      if (!isWanted || !isCheckedOut(there)) continue;
      await git(top, 'clone', '--no-checkout', '--', there, here);
      const origin = await git(there, 'remote', 'get-url', 'origin').catch(() => null); // it may have none
      if (origin) await git(here, 'remote', 'set-url', '--', 'origin', origin);
    }
    const recorded = isEmpty
      ? []
      : await Promise.all(before.map((each) => git(top, 'rev-parse', `${each}:${path}`).catch(() => '')));
    const isUsers = recorded.length > 0;
    if (isUsers && recorded.every((each) => each === commit)) continue; // the merge has not changed it
    const present = isEmpty ? '' : await git(here, 'rev-parse', 'HEAD');
    if (present !== commit) {
      const fetching = git(here, 'cat-file', '-e', commit)
        .catch(() => git(here, 'fetch', '--no-recurse-submodules', there, commit))
        .catch(() => git(here, 'fetch', '--no-recurse-submodules', 'origin', commit));
      if (isUsers && !recorded.includes(present)) {
        // For when they want it: the mission's folder may be gone by then, and git deletes commits that have no name.
        await fetching.then(() => git(here, 'update-ref', `refs/evu/${commit}`, commit)).catch(() => {});
        kept.push(path);
        continue;
      }
      await fetching;
      // Else git replaces files that it ignores, as an `.env`, without a word.
      await git(here, 'checkout', '--no-overwrite-ignore', '--detach', commit);
    }
    const within = { source: there, before: isUsers ? [present] : [], fills: () => isWanted };
    kept.push(...(await alignSubmodules(here, within, signal)).map((each) => join(path, each)));
  }
  return kept;
};
