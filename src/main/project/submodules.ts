/** Git leaves submodules empty in a new worktree, and at their old commit after a merge. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { runGit } from './git.ts';

interface Options {
  /** Another checkout of the repository. Commits come from there, as they may never have been pushed. */
  source: string;
  /** Which of the empty submodules it fills as well, if `source` has them checked out. */
  fills: (path: string) => boolean;
  signal: AbortSignal | undefined;
}

const isCheckedOut = (folder: string) => existsSync(join(folder, '.git'));

/** Brings the submodules of a checkout, and theirs, to their recorded commits. */
export const alignSubmodules = async (top: string, { source, fills, signal }: Options): Promise<void> => {
  if (!existsSync(join(top, '.gitmodules'))) return;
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
    if (isEmpty || (await git(here, 'rev-parse', 'HEAD')) !== commit) {
      await git(here, 'cat-file', '-e', commit)
        .catch(() => git(here, 'fetch', '--no-recurse-submodules', there, commit))
        .catch(() => git(here, 'fetch', '--no-recurse-submodules', 'origin', commit));
      await git(here, 'checkout', '--detach', commit);
    }
    await alignSubmodules(here, { source: there, fills: () => isWanted, signal });
  }
};
