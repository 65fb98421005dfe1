/** The folder in which the user works, and into which missions are merged. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { Branches } from '../branches.ts';
import type { FileChange } from '../git.ts';
import { type Checkout, checkoutOf, lookSteadily } from './checkout.ts';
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

/** Whoever refuses a merge for the user's sake has the checkout watched (`CheckoutWatch`). */
const WILL_HEAR = 'The app tells you once that is done, so end your turn when nothing else is left to do.';

/** Who has settled these has settled the others too. A command line has an end. */
const MOST_LOOKED_AT = 100;
const asPathspecs = (paths: readonly string[]) => paths.slice(0, MOST_LOOKED_AT).map((path) => `:(top,literal)${path}`);

/** Committed with line ends that git takes out of such a file: from then on, each checkout of it counts as changed. */
const NEVER_CLEAN = /^i\/(?:crlf|mixed) +\S+ +attr\/text(?!=)[^\t]*\t/;

const listOf = (changes: readonly FileChange[]) =>
  `${changes.length} file(s) (${someOf(changes.map(({ path }) => path))})`;
/** After a stash that did not fit, git keeps no other mark. */
const isConflicted = (change: FileChange) => change.isConflicted;
const wanted = (changes: readonly FileChange[]) =>
  changes.some(isConflicted) ? 'resolve the conflicts in these and commit them' : 'commit or stash these';

const unfinishedOperation = ({ gitFolder }: Checkout): string | undefined =>
  Object.entries(OPERATIONS).find(([mark]) => existsSync(join(gitFolder, mark)))?.[1];

/** What the user has to settle before a merge. */
export interface Obstacle {
  /** For the maestro: what it is, and how it ends. */
  message: string;
  /** What the user is asked to commit or put away; empty when it is something else. */
  files: string[];
}

/** Lives for one call; the repository is its only state. */
export class UsersCheckout extends Branches {
  /** What of the user's keeps every merge from beginning. `null`: nothing does. */
  async obstacle(known?: Checkout): Promise<Obstacle | null> {
    const checkout = known ?? (await checkoutOf(this.root));
    return lookSteadily(checkout, () => this.#obstacle(checkout));
  }

  async #obstacle(checkout: Checkout): Promise<Obstacle | null> {
    const operation = unfinishedOperation(checkout);
    if (operation) {
      const message = `The user is in the middle of ${operation}: ask them with ask_user to finish it, then try again. ${WILL_HEAR}`;
      return { message, files: [] }; // its changes can't be stashed
    }
    const [changes, hasStrayCommits] = await Promise.all([this.changesIn(this.root), this.#hasStrayCommits()]);
    if (changes.length > 0) {
      const message =
        `The working tree has ${listOf(changes)} with uncommitted changes. I will not merge over the user's work: ask them ` +
        `with ask_user to ${wanted(changes)}, then try again. ${await this.#ways(changes)}`;
      return { message, files: changes.map(({ path }) => path) };
    }
    if (!hasStrayCommits) return null;
    const message =
      'The user has commits checked out that are on no branch, and the merge would leave them behind: ' +
      `ask them with ask_user to make a branch for them, then try again. ${WILL_HEAR}`;
    return { message, files: [] };
  }

  /**
   * Whether the user has done what they were asked. There may be other files by then, such as a new `.gitignore`: of these,
   * the next merge tells.
   */
  async isSettled({ files }: Pick<Obstacle, 'files'>): Promise<boolean> {
    if (unfinishedOperation(await checkoutOf(this.root))) return false; // it may have put the files aside for its own time
    if (files.length === 0) return !(await this.#hasStrayCommits());
    return (await this.changesIn(this.root, asPathspecs(files))).length === 0;
  }

  /** Each commit and stash changes it. */
  indexFile(): Promise<string> {
    return this.gitPath('index');
  }

  /** What a branch lacks that is made now. Asked at once, the user has until its merge to commit that. */
  async lackOfNewBranch(): Promise<Obstacle | null> {
    const checkout = await checkoutOf(this.root);
    const changes = await lookSteadily(checkout, () => this.changesIn(this.root));
    if (changes.length === 0) return null;
    const operation = unfinishedOperation(checkout);
    const message =
      `This branch starts without ${listOf(changes)} that the user has not committed. Until they are, nothing can be merged: ` +
      `ask the user now, with ask_user, to ${operation ? `finish ${operation} that is under way` : wanted(changes)}, and go on ` +
      `with the work meanwhile. ${operation ? WILL_HEAR : await this.#ways(changes)}`;
    return { message, files: operation ? [] : changes.map(({ path }) => path) };
  }

  async #hasStrayCommits(): Promise<boolean> {
    return (await this.git('rev-list', '-1', 'HEAD', '--not', '--branches', '--tags', '--remotes', '--')) !== '';
  }

  async #ways(changes: readonly FileChange[]): Promise<string> {
    const listed = await this.git('ls-files', '--eol', '-z', '--', ...asPathspecs(changes.map(({ path }) => path)));
    return [
      listed.split('\0').some((line) => NEVER_CLEAN.test(line))
        ? 'Stashing does not help where a file was committed with other line ends than .gitattributes asks for: git calls ' +
          'it changed in each fresh clone. "git add --renormalize ." at the top of the project, and a commit, settle that.'
        : '',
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
