import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { git, GitError, gitStatus, runGit } from '../git.ts';
import { editedAmong, inTheWay, someOf } from './inTheWay.ts';
import { type Change, type MergePlan, planMerge } from './plan.ts';
import { commitInMerge, forgetEmptyMerge, undoMerge } from './undo.ts';

/** In git's folder while we merge: the commit that is brought in. By it, the next start undoes what a killed app has left. */
const MARK = 'evu-merge';
/** All else that the user has changed keeps a merge from beginning. */
const OURS = ':(top,glob)**/.evu/**';
const LOCK = 'index.lock';
/** An editor that looks at the changed files takes the lock for milliseconds, a commit of many files for seconds. */
const LOCK_PATIENCE_MS = 5000;
const MOST_TRIES = 5;

/** Its message says all that the maestro has to know. */
export class MergeRefusal extends Error {}

export class InTheWay extends Error {
  readonly paths: readonly string[];

  constructor(paths: readonly string[]) {
    super(`In the way: ${paths.join(', ')}`);
    this.paths = paths;
  }
}

export interface Checkout {
  top: string;
  gitFolder: string;
}

export const checkoutOf = async (folder: string): Promise<Checkout> => {
  const pathOf = async (what: string) => (await git(folder, 'rev-parse', what)).slice(0, -1); // a path may have line feeds
  return { top: await pathOf('--show-toplevel'), gitFolder: await pathOf('--absolute-git-dir') };
};

/**
 * Merges into what is checked out. Afterwards the checkout has all of the branch, or is as it was. False: it was the user
 * who committed the merge, while a hook of ours was running.
 */
export const mergeBranch = async (
  checkout: Checkout,
  branch: { name: string; ref: string },
  signal?: AbortSignal,
): Promise<boolean> => {
  const { top, gitFolder } = checkout;
  const mark = join(gitFolder, MARK);
  for (let tries = 1; ; tries++) {
    await whenUnlocked(checkout);
    signal?.throwIfAborted();
    const plan = await planMerge(top, await commitOf(top, 'HEAD'), await commitOf(top, branch.ref));
    const blocked = await inTheWay(top, plan.changes);
    if (blocked.length > 0) throw new InTheWay(blocked);
    await assertUnedited(top, plan.changes);

    const uncommitted = await changedFiles(top);
    // By its commit: an executor may have made another one since, of which the plan knows nothing.
    const message = await runGit(top, ['fmt-merge-msg'], { input: `${plan.theirs}\t\tbranch '${branch.name}' of .\n` });
    // The user's settings for the branch could stop it short of the commit, or put the project memory aside.
    const merge = [
      '-c',
      'merge.autoStash=false',
      'merge',
      '--no-ff',
      '--no-squash',
      '--commit',
      '--no-log',
      '-m',
      message,
      plan.theirs,
    ];
    const failure = await writeFile(mark, plan.theirs)
      .then(() => runGit(top, merge, { signal }))
      .then(
        () => null,
        (error: Error) => error,
      );
    const isMerged = !failure || (await hasCommit(top, plan.theirs));
    if (!isMerged)
      await undo(checkout, plan, { uncommitted, wasKilled: failure instanceof GitError && !failure.exitCode });
    await rm(mark, { force: true });
    if (isMerged) return !failure;
    const hasMet = /\.lock'|write index|cannot lock/i.test(failure.message); // another git, for that moment
    if (tries === MOST_TRIES || !(hasMet || (await commitOf(top, 'HEAD')) !== plan.ours)) throw failure;
  }
};

/** What is undone after a failure goes by the contents of files, so none of the user's may be among them. */
export const assertUnedited = async (top: string, changes: readonly Change[]): Promise<void> => {
  const edited = await editedAmong(top, changes);
  if (edited.length === 0) return;
  throw new MergeRefusal(
    `Nothing was merged. The user has changes of their own in files that would be replaced: ${someOf(edited)}. Ask them ` +
      'with ask_user to commit these, or to put them elsewhere, then try again. What "git status" does not show, git was ' +
      'told to overlook: "git update-index --no-skip-worktree --no-assume-unchanged" and the file\'s name end that.',
  );
};

/** Undoes a merge in whose middle the app was killed, or that could not be undone at once. */
export const undoUnfinishedMerge = async (checkout: Checkout): Promise<void> => {
  const { top, gitFolder } = checkout;
  const mark = join(gitFolder, MARK);
  if (!existsSync(mark)) return;
  const theirs = await readFile(mark, 'utf8');
  if (theirs && !(await hasCommit(top, theirs))) {
    const plan = await planMerge(top, await commitOf(top, 'HEAD'), theirs).catch(() => null); // the user has gone on since
    if (plan) await undo(checkout, plan);
  }
  await rm(mark, { force: true });
};

interface Failed {
  uncommitted: Map<string, Buffer>;
  wasKilled: boolean;
}

/** Without `failed`, somebody may have gone on since. */
const undo = async (checkout: Checkout, plan: MergePlan, failed?: Failed): Promise<void> => {
  const { top, gitFolder } = checkout;
  try {
    const merging = await commitInMerge(top);
    const hasConflict = (await git(top, 'ls-files', '--unmerged')) !== '';
    // The user's own merge, or their rebase or stash, which git would not have begun amid ours.
    if (merging ? merging !== plan.theirs : hasConflict && !failed) return;
    await forgetEmptyMerge(top, plan.theirs);
    if (hasConflict) await git(top, 'merge', '--abort');
    // The user may have committed right before the merge began.
    const head = await commitOf(top, 'HEAD');
    const done = head === plan.ours ? plan : await planMerge(top, head, plan.theirs);
    const undoing = { unlocked: () => whenUnlocked(checkout), isFresh: failed !== undefined };
    const heldIndex = await undoMerge(top, done, undoing);
    if (heldIndex && failed?.wasKilled) await rm(join(gitFolder, LOCK), { force: true });
    if (!failed?.uncommitted.size) return;
    const { modified } = await gitStatus(top, OURS);
    for (const [path, content] of failed.uncommitted) {
      if (!modified.includes(path)) await writeFile(join(top, path), content);
    }
  } catch (error) {
    throw new MergeRefusal(
      `A merge has failed, and what it had written by then could not be undone: ${(error as Error).message}\nUntil that is ` +
        `done, ${top} has a part of the work: tell the user via user_notify not to commit it. The next git_merge undoes ` +
        'it first.',
      { cause: error },
    );
  }
};

/** The project memory need not be committed. When git can't write a file, it resets such changes with everything else. */
const changedFiles = async (top: string): Promise<Map<string, Buffer>> => {
  const files = new Map<string, Buffer>();
  for (const path of (await gitStatus(top, OURS)).modified) {
    const content = await readFile(join(top, path)).catch(() => null); // a submodule
    if (content) files.set(path, content);
  }
  return files;
};

/** Waits for whoever is changing the checkout. */
export const whenUnlocked = async ({ gitFolder }: Checkout): Promise<void> => {
  const lock = join(gitFolder, LOCK);
  for (const deadline = Date.now() + LOCK_PATIENCE_MS; existsSync(lock); await sleep(50)) {
    if (Date.now() < deadline) continue;
    throw new Error(
      `Another program is changing the user's checkout, such as their own "git commit", or has ended in the middle of ` +
        `that: there is ${lock}. Try again in a minute. If the file is still there then, ask the user with ask_user to ` +
        'delete it once no git runs in the project.',
    );
  }
};

const commitOf = async (top: string, name: string) =>
  (await git(top, 'rev-parse', '--verify', `${name}^{commit}`)).trim();

const hasCommit = (top: string, commit: string): Promise<boolean> =>
  git(top, 'merge-base', '--is-ancestor', commit, 'HEAD').then(
    () => true,
    () => false,
  );
