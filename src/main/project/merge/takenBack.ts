/**
 * What the user has taken back on their branch since a mission's began. Git goes by commits alone: it would bring what they
 * dropped once more, and not bring again what they reverted.
 */
import { git } from '../git.ts';
import { bringsNothing } from './plan.ts';

interface Tips {
  theirs: string;
  target: string;
}

/** Whether the commit on which the branch began was amended, reset or rebased away, and a merge would bring back what is no longer wanted of it. */
export const wasDropped = async (top: string, begunAt: string, { theirs, target }: Tips): Promise<boolean> => {
  const isIn = (branch: string) =>
    git(top, 'merge-base', '--is-ancestor', begunAt, branch).then(
      () => true,
      () => false,
    );
  return !(await isIn(target)) && (await isIn(theirs)) && !(await bringsNothing(top, target, begunAt));
};

/** The commit that took back a merge of the branch, unless the branch has it as well: then it is as its agents want it. */
export const revertOfMerge = async (top: string, { theirs, target }: Tips): Promise<string | null> => {
  const words = 'This reverts commit '; // git writes them in every language
  const find = ['log', '-z', '--no-show-signature', '--topo-order', '--format=%H%n%B', '--fixed-strings'];
  const commits = (await git(top, ...find, `--grep=${words}`, `${theirs}..${target}`, '--')).split('\0');
  if (!commits[0]) return null;
  const own = new Set((await git(top, 'rev-list', '--first-parent', theirs, '--')).split('\n'));
  const reverted = new Set<string>();
  for (const commit of commits) {
    const [hash = '', ...message] = commit.split('\n');
    if (reverted.has(hash)) continue; // the work is back
    for (const line of message) {
      const [, merge] = line.startsWith(words) ? (/ ([0-9a-f]{40,})/.exec(line) ?? []) : [];
      if (!merge) continue;
      reverted.add(merge);
      const [, , ...merged] = (await git(top, 'rev-list', '--parents', '-1', merge, '--').catch(() => ''))
        .trim()
        .split(' ');
      if (merged.some((parent) => own.has(parent))) return hash.slice(0, 10);
    }
  }
  return null;
};
