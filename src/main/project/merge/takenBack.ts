/**
 * What the user has taken back on their branch since a mission's began. Git goes by commits alone: it would bring what they
 * dropped once more, and not bring again what they reverted.
 */
import { succeeds } from '../../common/succeeds.ts';
import { git } from '../git.ts';
import { bringsNothing } from './plan.ts';

export interface Tips {
  theirs: string;
  target: string;
}

const isIn = async (top: string, commit: string, branch: string): Promise<boolean> =>
  commit === branch || succeeds(git(top, 'merge-base', '--is-ancestor', commit, branch));

/**
 * The user's last commit that the branch has taken over since it began, by a merge or a rebase, when they have dropped it
 * since. Only if all that went with it was made on their branch: to drop the mission's own work is another thing.
 */
const droppedSince = async (top: string, branch: string, { theirs, target }: Tips): Promise<string | null> => {
  const last = (await git(top, 'merge-base', '--fork-point', branch, theirs).catch(() => '')).trim();
  if (!last || (await isIn(top, last, target))) return null;
  const log = (await git(top, 'reflog', 'show', '--no-show-signature', '--format=%H %gs', branch, '--')).split('\n');
  const made = new Set(log.flatMap((line) => /^(\w+) commit\b/.exec(line)?.[1] ?? []));
  const dropped = (await git(top, 'rev-list', last, '--not', target, '--')).trim().split('\n');
  return dropped.every((commit) => made.has(commit)) ? last : null;
};

/**
 * The commit on which the mission's branch is based, when it was amended, reset or rebased away from the user's `branch`, and
 * a merge would bring back what is no longer wanted of it. `begunAt` counts where the mission's began on that one.
 */
export const droppedBase = async (
  top: string,
  { branch, begunAt }: { branch: string; begunAt: string | null },
  tips: Tips,
): Promise<string | null> => {
  const base = (await droppedSince(top, branch, tips)) ?? begunAt;
  if (!base || (await isIn(top, base, tips.target)) || !(await isIn(top, base, tips.theirs))) return null;
  return (await bringsNothing(top, tips.target, base)) ? null : base;
};

interface Revert {
  revert: string;
  /** What it took back. */
  merge: string;
}

/** The commit that took back a merge of the branch, unless the branch has it as well: then it is as its agents want it. */
export const revertOfMerge = async (
  top: string,
  { ref, begunAt }: { ref: string; begunAt: string },
  { theirs, target }: Tips,
): Promise<Revert | null> => {
  const words = 'This reverts commit '; // git writes them in every language
  const find = ['log', '-z', '--no-show-signature', '--topo-order', '--format=%H%n%B', '--fixed-strings'];
  const commits = (await git(top, ...find, `--grep=${words}`, `${theirs}..${target}`, '--')).split('\0');
  if (!commits[0]) return null;
  const list = async (...what: string[]) => (await git(top, 'rev-list', ...what, '--').catch(() => '')).split(/\s+/);
  // Once merged, a branch that takes over the user's is moved on to theirs. What it was before, only its log knows.
  const own = new Set([...(await list('--first-parent', theirs)), ...(await list('--walk-reflogs', ref))]);
  // The user's own commits may have been merged elsewhere, as into a release.
  const users = await list('--first-parent', '--ignore-missing', target, ...(begunAt ? [begunAt] : []));
  for (const commit of users) own.delete(commit);
  const reverted = new Set<string>();
  for (const commit of commits) {
    const [hash = '', ...message] = commit.split('\n');
    if (reverted.has(hash)) continue; // the work is back
    for (const line of message) {
      const [, named] = line.startsWith(words) ? (/ ([0-9a-f]{7,})/.exec(line) ?? []) : [];
      if (!named) continue;
      const [merge = '', , ...merged] = await list('--parents', '-1', named);
      reverted.add(merge);
      for (const parent of merged) {
        if (own.has(parent) && (await isIn(top, parent, theirs))) {
          return { revert: hash.slice(0, 10), merge: merge.slice(0, 10) };
        }
      }
    }
  }
  return null;
};
