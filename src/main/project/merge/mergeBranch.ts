import { existsSync } from 'node:fs';
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { succeeds } from '../../common/succeeds.ts';
import { BRANCHES } from '../branches.ts';
import { git, GitError, modifiedFiles, runGit } from '../git.ts';
import { type Checkout, hasNothingStaged, lockOf, whenSteady, whenUnlocked } from './checkout.ts';
import { editedAmong, inTheWay, someOf } from './inTheWay.ts';
import { type Change, changesBetween, MergeConflict, type MergePlan, planMerge } from './plan.ts';
import { commitInMerge, forgetEmptyMerge, forgetMerge, undoMerge } from './undo.ts';

/** In git's folder while we merge: the commit that is brought in. By it, the next start undoes what a killed app has left. */
const MARK = 'evu-merge';
/** All else that the user has changed keeps a merge from beginning. */
const OURS = /(^|\/)\.evu\//;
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

/**
 * Merges into the target, which is checked out. Afterwards the checkout has all of the branch, or is as it was. False: it was
 * the user who committed the merge, while a hook of ours was running or when it had failed.
 */
export const mergeBranch = async (
  checkout: Checkout,
  { name, target, planned }: { name: string; target: string; planned: MergePlan },
  signal?: AbortSignal,
): Promise<boolean> => {
  const { top, gitFolder } = checkout;
  const mark = join(gitFolder, MARK);
  for (let tries = 1; ; tries++) {
    const ours = await tipOn(checkout, target);
    signal?.throwIfAborted();
    if (tries > 1 && (await hasCommit(top, planned.theirs))) return false;
    // By its commit: an executor may have made another one since, of which nobody has looked what it brings.
    const plan = ours === planned.ours ? planned : await planMerge(top, ours, planned.theirs);
    const blocked = await inTheWay(top, plan.changes);
    if (blocked.length > 0) throw new InTheWay(blocked);
    const merged = `${plan.theirs}\t\tbranch '${name}' of .\n`;
    const looking = modifiedFiles(top);
    const [message] = await Promise.all([
      runGit(top, ['fmt-merge-msg'], { input: merged }),
      assertUnedited(top, plan.changes, looking),
    ]);
    const uncommitted = await contentsOf(top, await looking);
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
    await tipOn(checkout, target); // in a large project, all this has taken seconds
    const failure = await writeFile(mark, plan.theirs)
      .then(() => runGit(top, merge, { signal }))
      .then(
        () => null,
        (error: Error) => error,
      );
    // It has touched no file, but whoever commits now would record a merge.
    if (failure && /unable to write index/i.test(failure.message)) await forgetMerge(top, plan.theirs);
    const isMerged = !failure || (await hasCommit(top, plan.theirs));
    if (!isMerged)
      await undo(checkout, plan, { uncommitted, wasKilled: failure instanceof GitError && !failure.exitCode });
    await rm(mark, { force: true });
    if (!failure && !(await hasCommit(top, plan.theirs, BRANCHES + target)))
      await takeBack(checkout, plan.theirs, target);
    if (isMerged) return !failure;
    const hasMet = /\.lock'|write index|cannot lock|stash failed/i.test(failure.message); // another git, for that moment
    if (tries === MOST_TRIES || !(hasMet || (await commitOf(top, 'HEAD')) !== plan.ours)) throw failure;
  }
};

/** The user may switch to another branch at any time. */
const hasSwitched = (target: string, present: string) =>
  new MergeRefusal(
    `Nothing was merged: the user has switched from "${target}" to "${present}" meanwhile. Ask them with ask_user where the ` +
      'work belongs, and name that branch with "into": it will then be checked out.',
  );

/** The commit of the target. Fails unless that is checked out. */
const tipOn = async (checkout: Checkout, target: string): Promise<string> => {
  for (;;) {
    await whenSteady(checkout);
    const said = await git(checkout.top, 'for-each-ref', '--format=%(HEAD)%(objectname)', BRANCHES + target);
    if (said.startsWith('*')) return said.slice(1).trim();
    const present = await checkedOutIn(checkout.top);
    if (present !== target || !said) throw hasSwitched(target, present); // else they were away for a moment
  }
};

/** Git merges into whatever is checked out by the time it commits. */
const takeBack = async (checkout: Checkout, theirs: string, target: string): Promise<never> => {
  const { top } = checkout;
  const present = await checkedOutIn(top);
  if (present === target) {
    throw new MergeRefusal(
      `"${target}" does not have the merge: the user has switched branches in the middle of it, and back. Tell them with ` +
        `ask_user that the work may be on another of their branches now ("git branch --contains ${theirs}"), and ask whether ` +
        `it belongs to "${target}": git_merge then brings it there.`,
    );
  }
  const [, before, merged] = (await git(top, 'rev-list', '--parents', '-1', 'HEAD')).trim().split(' ');
  // It keeps what the user has changed, or fails, but forgets what they have staged.
  const mayReset = merged === theirs && (await hasNothingStaged(checkout));
  if (mayReset && (await succeeds(git(top, 'reset', '--keep', before!)))) throw hasSwitched(target, present);
  throw new MergeRefusal(
    `The user has switched from "${target}" to "${present}" in the middle of the merge, so that is on "${present}" now, and they ` +
      'have gone on there. Tell them with ask_user, and ask where the work belongs: git_merge brings it to the branch that ' +
      'you name with "into".',
  );
};

/** What is undone after a failure goes by the contents of files, so none of the user's may be among them. */
export const assertUnedited = async (
  top: string,
  changes: readonly Change[],
  modified = modifiedFiles(top),
): Promise<void> => {
  const edited = await editedAmong(top, changes, modified);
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
  const { top } = checkout;
  try {
    // A killed git still holds its lock. Otherwise it is the user's, and the files are what they switch to.
    if (failed && !failed.wasKilled) await whenSteady(checkout);
    const merging = await commitInMerge(top);
    const hasConflict = (await git(top, 'ls-files', '--unmerged')) !== '';
    // The user's own merge, or their rebase or stash, which git would not have begun amid ours.
    if (merging ? merging !== plan.theirs : hasConflict && !failed) return;
    await forgetEmptyMerge(top, plan.theirs);
    if (hasConflict) await git(top, 'merge', '--abort');
    // The user may have committed or switched right before the merge began.
    const head = await commitOf(top, 'HEAD');
    const undoing = { unlocked: () => whenUnlocked(checkout), isFresh: failed !== undefined };
    // Not after a "reset --soft": what is staged then is what they will commit.
    const hasCommitted = head !== plan.ours && (await hasCommit(top, plan.ours, head));
    // When a merge fails, git puts the files back to the commit on which it began. The next commit would undo what came since.
    if (failed && hasCommitted) {
      const changes = await changesBetween(top, head, plan.ours);
      await undoMerge(top, { ours: head, theirs: plan.ours, changes }, undoing);
    }
    const done = head === plan.ours ? plan : await planMerge(top, head, plan.theirs).catch(noneInConflict);
    const heldIndex = done && (await undoMerge(top, done, undoing));
    if (heldIndex && failed?.wasKilled) await rm(lockOf(checkout), { force: true });
    if (!failed?.uncommitted.size) return;
    const modified = await modifiedFiles(top);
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

/** Then git has merged nothing, or all that it did was undone by its own "--abort". */
const noneInConflict = (error: Error): null => {
  if (error instanceof MergeConflict) return null;
  throw error;
};

/** The project memory need not be committed. When git can't write a file, it resets such changes with everything else. */
const contentsOf = async (top: string, modified: readonly string[]): Promise<Map<string, Buffer>> => {
  const files = new Map<string, Buffer>();
  for (const path of modified.filter((one) => OURS.test(one))) {
    const content = await readFile(join(top, path)).catch(() => null); // a submodule
    if (content) files.set(path, content);
  }
  return files;
};

const commitOf = async (top: string, name: string) =>
  (await git(top, 'rev-parse', '--verify', `${name}^{commit}`)).trim();

/** The commit when there is no branch. */
const checkedOutIn = async (top: string) =>
  (await git(top, 'branch', '--show-current')).trim() || (await commitOf(top, 'HEAD'));

const hasCommit = (top: string, commit: string, holder = 'HEAD'): Promise<boolean> =>
  succeeds(git(top, 'merge-base', '--is-ancestor', commit, holder));
