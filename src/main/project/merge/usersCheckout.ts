/** The folder in which the user works, and into which missions are merged. */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { Branches } from '../branches.ts';
import type { FileChange } from '../git.ts';
import { someOf } from './inTheWay.ts';

/** What git keeps in its folder while an operation waits for the user. */
const OPERATIONS = {
  'rebase-merge': 'a rebase',
  'rebase-apply': 'a rebase',
  MERGE_HEAD: 'a merge',
  CHERRY_PICK_HEAD: 'a cherry-pick',
  REVERT_HEAD: 'a revert',
  BISECT_LOG: 'a bisect',
};

/** Else a stash takes the project memory along, and can't come back once the app has written to it. */
const HOW_TO_STASH = `To stash: git stash push -u -- ':/' ':(top,exclude,glob)**/.evu/**'.`;

/** Whoever refuses a merge for the user's sake has the checkout watched (`CheckoutWatch`). */
const WILL_HEAR = 'The app tells you once that is done, so end your turn when nothing else is left to do.';

const MOST_READ = 100_000;

/** Lives for one call; the repository is its only state. */
export class UsersCheckout extends Branches {
  async hasChanges(): Promise<boolean> {
    return (await this.changesIn(this.root)).length > 0;
  }

  /** What of the user's keeps every merge from beginning, and how it ends, for the maestro. `null`: nothing does. */
  async obstacle(): Promise<string | null> {
    const gitFolder = resolve(this.root, (await this.git('rev-parse', '--git-dir')).slice(0, -1));
    const operation = Object.entries(OPERATIONS).find(([mark]) => existsSync(join(gitFolder, mark)))?.[1];
    // First, as its changes can't be stashed.
    if (operation) {
      return `The user is in the middle of ${operation}: ask them with ask_user to finish it, then try again. ${WILL_HEAR}`;
    }
    const changes = await this.changesIn(this.root);
    if (changes.length > 0) return this.#remedy(changes);
    if (!(await this.git('rev-list', '-1', 'HEAD', '--not', '--branches', '--tags', '--remotes', '--'))) return null;
    return (
      'The user has commits checked out that are on no branch, and the merge would leave them behind: ' +
      `ask them with ask_user to make a branch for them, then try again. ${WILL_HEAR}`
    );
  }

  /** The same for who asks again and again: one look by git while files are changed, and no long list of thousands. */
  async isFree(): Promise<boolean> {
    const changes = await this.changesIn(this.root, { maxOutput: MOST_READ }).catch(() => null);
    return changes?.length === 0 && (await this.obstacle()) === null;
  }

  async #remedy(changes: readonly FileChange[]): Promise<string> {
    const paths = someOf(changes.map(({ path }) => path));
    const conflicted = changes.filter(({ isConflicted }) => isConflicted); // of a stash, git keeps no other mark
    const wanted = conflicted.length > 0 ? 'resolve the conflicts in these and commit them' : 'commit or stash them';
    return [
      `The working tree has ${changes.length} file(s) with uncommitted changes: ${paths}. I will not merge over the user's ` +
        `work: ask them with ask_user to ${wanted}, then try again.`,
      conflicted.length > 0 ? '' : HOW_TO_STASH,
      changes.some(({ isUntracked }) => isUntracked)
        ? `What is to stay untracked, they can list in ${await this.excludeFile()}.`
        : '',
      changes.some(({ isSubmodule }) => isSubmodule)
        ? 'For a submodule: changes within it are committed or stashed there, and "git submodule update" brings it to the recorded commit.'
        : '',
      WILL_HEAR,
    ]
      .filter(Boolean)
      .join(' ');
  }
}
