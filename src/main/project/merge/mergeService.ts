/** Merges the branches of missions, and tells what may be merged and what is merged already. */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { inTurn } from '../../common/inTurn.ts';
import { asPattern, assertSafeGitRef, begunAtKey, BRANCHES, Branches } from '../branches.ts';
import { type FileChange, git, gitChanges, runGit } from '../git.ts';
import { explainFailure } from './explainFailure.ts';
import { inTheWay, someOf } from './inTheWay.ts';
import { type Checkout, checkoutOf, whenSteady, whenUnlocked } from './checkout.ts';
import { assertUnedited, InTheWay, mergeBranch, MergeRefusal, undoUnfinishedMerge } from './mergeBranch.ts';
import {
  addedSubmodules,
  bringsNothing,
  changesBetween,
  emptyMerge,
  LINK,
  type MergePlan,
  planMerge,
  strayRepositories,
} from './plan.ts';
import { droppedBase, revertOfMerge, type Tips } from './takenBack.ts';
import { undoMerge } from './undo.ts';
import { type Obstacle, UsersCheckout } from './usersCheckout.ts';

/** What is merged. */
interface Source {
  from: string;
  ref: string;
  begunOn: string | undefined;
  folder: string;
}

interface MergeResult {
  ok: boolean;
  message: string;
  into: string;
  /** Why it was refused, when that is for the user to settle. */
  obstacle?: Obstacle;
  /** What the user had checked out, when that is another branch now. */
  switchedFrom?: string;
}

/** What agents and package managers put beside the work, and keys that no commit may have. */
const OF_NO_PROJECT = /(^|\/)(\.[^/]+|node_modules|venv|__pycache__|next-env\.d\.ts|[^/]+\.(log|tsbuildinfo))(\/|$)/;

/** What builds and tests make. Within `src`, a folder of such a name may well be source code. */
const MADE = /^(?!(.*\/)?src\/)(.*\/)?(dist|build|out|target|coverage|playwright-report|test-results)\//;

/** Git takes a while for each in a large project, so they run at once. Of several failures, the first one listed counts. */
const inOrder = async (checks: Promise<unknown>[]): Promise<void> => {
  const failed = (await Promise.allSettled(checks)).find(({ status }) => status === 'rejected');
  if (failed) throw (failed as PromiseRejectedResult).reason;
};

/** Lives for one call; the repository is its only state. */
export class MergeService extends Branches {
  /** Merges a branch into another one, by default into that of the workspace. */
  async merge(named: string, wanted?: string): Promise<MergeResult> {
    const into = wanted === 'HEAD' ? undefined : wanted;
    const checkout = await checkoutOf(this.root);
    return inTurn(checkout.top, async () => {
      // In the middle of a switch, git still names the branch before it.
      const failure = await whenSteady(checkout).catch((error: Error) => error);
      const present = await this.defaultBranch();
      const target = into ?? present;
      const result = (ok: boolean, message: string) => ({ ok, message, into: target });
      if (failure) return result(false, `Nothing was merged. ${failure.message}`);
      if (into === undefined && target === 'HEAD') {
        // Also amid a rebase: whoever named a branch then would have the user switched to it afterwards.
        const obstacle = await new UsersCheckout(this.root).obstacle(checkout).catch(() => null);
        if (obstacle) return { ...result(false, obstacle.message), obstacle };
        return result(
          false,
          'The repository has a single commit checked out, no branch, so the merge would be lost. ' +
            'Name the branch to merge into with "into".',
        );
      }
      let ref: string;
      try {
        ref = await this.#refOf(named);
        assertSafeGitRef(target, 'into');
      } catch (error) {
        return result(false, (error as Error).message);
      }
      // The plain name of a branch, by which alone its owner, folder and beginning are known. Git takes many more for it.
      const from = ref.startsWith(BRANCHES) ? ref.slice(BRANCHES.length) : named;

      const [folder, begunOn] = await Promise.all([this.folderOf(from), this.begunOn(from)]);
      if (into === undefined && begunOn !== undefined && begunOn !== target) {
        return result(
          false,
          `"${from}" began on "${begunOn}", but the user has "${target}" checked out now. Ask them with ask_user where ` +
            'the work belongs, and name that branch with "into": it will then be checked out.',
        );
      }
      const { top } = checkout;
      const explain = async (error: Error) =>
        explainFailure(error, {
          from,
          target,
          root: this.root,
          folder,
          hooks: resolve(this.root, (await this.git('rev-parse', '--git-path', 'hooks')).slice(0, -1)),
        });
      let planned: MergePlan;
      try {
        await undoUnfinishedMerge(checkout);
        const looking = new UsersCheckout(this.root).obstacle(checkout);
        const planning = this.#plan(top, { from, ref, begunOn, folder }, target, target === present);
        // First what the agents can mend: whoever hears of the user's changes takes the branch for ready.
        await inOrder([this.#assertComplete(from, folder, target), planning, looking]);
        planned = await planning;
        const obstacle = await looking;
        if (obstacle) return { ...result(false, obstacle.message), obstacle };
      } catch (error) {
        return result(false, await explain(error as Error));
      }

      const before = into === undefined ? target : await this.checkedOut();
      const commitBefore = before === target ? planned.ours : await this.#commitOf('HEAD');
      const ignored = this.#ignoredWork(folder, top);
      const stray = this.#strayInSubmodules(folder, top);
      let ours = commitBefore;
      try {
        if (target !== before) {
          await this.#switchTo(checkout, target, this.signal);
          ours = await this.#commitOf('HEAD');
        }
        const isOurs = await mergeBranch(checkout, { name: from, target, planned }, this.signal);
        if (!isOurs) {
          await this.#assertWhole(top, from, target, { theirs: planned.theirs, target: BRANCHES + target });
        }
      } catch (error) {
        const said = await explain(error as Error);
        const isToReturn = target !== before && (await this.checkedOut()) === target; // the user may have switched since
        const left = isToReturn ? await this.#switchTo(checkout, before).catch((reason: Error) => reason) : null;
        if (!left || (await this.checkedOut()) === before) return result(false, said);
        const message = `${said}\nThe user had "${before}" checked out, and has not now: ${left.message}`;
        return { ...result(false, message), switchedFrom: before };
      }
      // One that the mission has added may have commits that are nowhere else. Others the user may have left empty.
      const brought = existsSync(join(top, '.gitmodules')) ? await changesBetween(top, ours, 'HEAD') : [];
      const added = addedSubmodules(brought);
      const submodules = await this.alignSubmodules(top, {
        source: folder,
        before: [commitBefore, ours],
        fills: (path) => added.includes(path),
      });
      const warnings = [submodules, await ignored, await stray];
      const merged = result(true, [`${from} → ${target}`, ...warnings.filter(Boolean)].join('. '));
      return target === before ? merged : { ...merged, switchedFrom: before };
    });
  }

  async #assertComplete(from: string, folder: string, target: string): Promise<void> {
    const leftOut = await this.#leftOut(from, target, folder);
    if (leftOut) throw new MergeRefusal(leftOut);
  }

  /** Fails with what the agents have to mend in the branch. Nothing of the user's is touched. */
  async #plan(top: string, source: Source, target: string, isCheckedOut: boolean): Promise<MergePlan> {
    const { from, ref, folder } = source;
    const [ours, theirs] = await Promise.all([this.#tipOf(target), this.#commitOf(ref)]);
    if (!ours) {
      throw new MergeRefusal(`"${target}" is not a local branch, so the merge would be lost. Name one with "into".`);
    }
    const planning = planMerge(top, ours, theirs);
    const tips = { theirs, target: ours };
    await inOrder([
      this.#assertNotTakenBack(top, source, target, tips),
      this.#assertWhole(top, from, target, tips),
      planning,
    ]);
    const plan = await planning;
    const stray = await strayRepositories(top, plan);
    if (stray.length > 0) {
      throw new MergeRefusal(
        `Nothing was merged. The branch has repositories of their own in it, of whose files git would bring none: ${someOf(stray)}. ` +
          `Have the executor make them plain folders in ${folder}: for each, "git rm --cached" with its path, ` +
          'then delete the ".git" in it, add it again and commit. One that is to stay a repository needs "git submodule add". ' +
          'Then try again.',
      );
    }
    const hidden = isCheckedOut ? [] : await inTheWay(top, await changesBetween(top, 'HEAD', ours));
    if (hidden.length > 0) {
      throw new MergeRefusal(
        `Nothing was merged. To merge into "${target}", it has to be checked out, and that would replace files of the ` +
          `user's that git does not have: ${someOf(hidden)}. Ask them with ask_user to put these elsewhere, then try again.`,
      );
    }
    const blocked = await inTheWay(top, plan.changes);
    if (blocked.length > 0) {
      const links = plan.changes.filter(({ path, after }) => after?.mode === LINK && blocked.includes(path));
      await this.exclude(links.map(({ path }) => `/${asPattern(path)}`)); // else they are uncommitted work from then on
      throw new InTheWay(blocked);
    }
    return plan;
  }

  async #assertNotTakenBack(top: string, source: Source, target: string, tips: Tips): Promise<void> {
    const takenBack = await this.takenBack(top, source, target, tips);
    if (takenBack) throw new MergeRefusal(`Nothing was merged. ${takenBack} Then try again.`);
  }

  /**
   * By git's own rules, a merge would bring back some of what the user has taken back, and leave out the rest. Says which, and
   * how the agents mend the branch; `null` when there is no such thing.
   */
  async takenBack(top: string, { from, ref, begunOn, folder }: Source, target: string, tips: Tips) {
    const begunAt = await this.setting(begunAtKey(from)); // earlier versions have not noted it
    const begunHere = begunOn === target ? begunAt : null;
    const dropped = begunAt && (await droppedBase(top, { branch: BRANCHES + target, begunAt: begunHere }, tips));
    if (dropped) {
      const base = dropped.slice(0, 10);
      return (
        `"${from}" is based on the commit ${base}, which "${target}" has no longer: it was amended, reset or rebased since, and ` +
        'the merge would bring back what was taken out there. Have the executor move its own work over ' +
        `in ${folder}, with "git rebase --onto ${target} ${base}".`
      );
    }
    const taken = await revertOfMerge(top, { ref, begunAt }, tips);
    if (!taken) return null;
    return (
      `The commit ${taken.revert} on "${target}" has taken an earlier merge of "${from}" back, and git would ` +
      'bring only what is newer. When the user wants all of it again, have the executor make new commits of it in ' +
      `${folder}, with "git rebase --force-rebase ${taken.merge}^"; otherwise have it merge "${target}" into "${from}" ` +
      'there, which takes out what was reverted.'
    );
  }

  /** Somebody can have committed a merge without its files: then git takes the branch for merged, and brings no more. */
  async #assertWhole(top: string, from: string, target: string, tips: Tips): Promise<void> {
    const commit = (await emptyMerge(top, tips.theirs, tips.target))?.slice(0, 10);
    if (!commit) return;
    throw new MergeRefusal(
      `The commit ${commit} on "${target}" says that it merges "${from}", but has none of its changes, so git will not ` +
        `bring them any more. Have the executor make new commits of them in ${await this.folderOf(from)}, with ` +
        `"git rebase --force-rebase ${commit}^", then try again.`,
    );
  }

  /** Changes what the user has checked out, or leaves it as it was. */
  async #switchTo(checkout: Checkout, target: string, signal?: AbortSignal): Promise<void> {
    await whenUnlocked(checkout);
    const ours = (await this.git('rev-parse', 'HEAD')).trim();
    const theirs = (await this.#tipOf(target)) || target;
    const changes = await changesBetween(checkout.top, ours, theirs);
    await assertUnedited(checkout.top, changes);
    const failure = await runGit(this.root, ['checkout', target, '--'], { signal }).catch((error: Error) => error);
    if ((await this.checkedOut()) === target) return; // all that failed is a hook
    await undoMerge(checkout.top, { ours, theirs, changes }, { unlocked: () => whenUnlocked(checkout), isFresh: true });
    throw failure;
  }

  /** Whether a branch of the user's has all work of this one. One that is gone, or was never made, has none. */
  async isMerged(branch: string): Promise<boolean> {
    const ref = `refs/heads/${branch}`;
    if (!(await this.hasBranch(branch))) return true;
    const current = await this.currentBranch();
    const ofMissions = (await this.list()).map((worktree) => worktree.branch).filter((name) => name !== current);
    const holders = (await this.git('for-each-ref', '--format=%(refname:lstrip=2)', '--contains', ref, 'refs/heads'))
      .split('\n')
      .filter((name) => name && name !== branch && !ofMissions.includes(name));
    const tip = (await this.git('rev-parse', ref)).trim();
    for (const holder of holders.map((name) => `refs/heads/${name}`)) {
      if (!(await emptyMerge(this.root, tip, holder))) return (await this.#leftOut(branch, holder)) === null;
    }
    // The host of a team often merges by one new commit, which git takes for other work.
    const target = (await this.begunOn(branch)) ?? current;
    if (target === branch && (await this.ownerOf(branch))) return false; // the user looks at a mission's work
    if (!target || holders.includes(target) || !(await bringsNothing(this.root, BRANCHES + target, tip))) return false;
    // After a revert, git takes the reverted work for merged, and what is newer may only remove some of it.
    const branches = { theirs: tip, target: BRANCHES + target };
    if (await revertOfMerge(this.root, { ref, begunAt: await this.setting(begunAtKey(branch)) }, branches))
      return false;
    return (await this.#leftOut(branch, branch)) === null;
  }

  /** Work in the folder of a branch that the branch itself does not have. */
  async workBeside(branch: string): Promise<string | null> {
    return this.#leftOut(branch, branch);
  }

  /** Work in the branch's folder that its merge would not bring. An executor may have switched to another branch there. */
  async #leftOut(branch: string, target: string, found?: string): Promise<string | null> {
    const folder = found ?? (await this.folderOf(branch));
    if (!existsSync(join(folder, '.git'))) return null;
    const known = [branch, target].map((name) => (name.startsWith('refs/') ? name : `refs/heads/${name}`));
    const { changes, checkouts } = await this.lookInto(folder);
    const left = await this.#leftIn(folder, changes, branch, known);
    if (left) return left;
    // Agents make worktrees in there, and may forget them. To the user's own checkout, git gives another name of the repository.
    const repositoryOf = (place: string) => git(place, 'rev-parse', '--git-common-dir').catch(() => ''); // it may be gone
    for (const path of checkouts) {
      const place = join(folder, path);
      if ((await repositoryOf(place)) !== (await repositoryOf(folder))) continue; // a submodule
      const leftThere = await this.#leftIn(place, await this.changesIn(place), branch, known);
      if (leftThere) return `${leftThere} If nobody needs that worktree: "git worktree remove ${place}".`;
    }
    return null;
  }

  async #leftIn(
    folder: string,
    unfinished: readonly FileChange[],
    branch: string,
    known: readonly string[],
  ): Promise<string | null> {
    if (unfinished.length > 0) {
      const paths = someOf(unfinished.map(({ path }) => path));
      return (
        `${folder} has ${unfinished.length} file(s) with uncommitted changes, which the merge would leave out: ${paths}. ` +
        'Have the executor commit there what belongs to the work, each file by name and none in .evu/, and delete what it ' +
        'has made itself and nobody needs, then try again. The user may edit there, too: ask them with ask_user about any other.'
      );
    }
    if (!(await git(folder, 'rev-list', '-1', '--ignore-missing', 'HEAD', '--not', ...known, '--'))) return null;
    return (
      `${folder} has commits checked out that are not on "${branch}", which the merge would leave out. ` +
      'Have the executor bring them to that branch, then try again.'
    );
  }

  /**
   * An executor's "git add" passes over what the project's rules ignore, such as a new `src/lib` in many a Python project. Only
   * who knows the work can tell that from what a build has made. What the user's checkout has as well is no new work.
   */
  async #ignoredWork(folder: string, top: string): Promise<string | null> {
    if (folder === top) return null;
    const ask = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
    const ignoredIn = async (place: string) => (await git(place, ...ask).catch(() => '')).split('\0'); // it may be gone
    const found = (await ignoredIn(folder)).filter((path) => path && !OF_NO_PROJECT.test(path) && !MADE.test(path));
    const users = new Set(found.length > 0 ? await ignoredIn(top) : []);
    const paths = found.filter((path) => !users.has(path));
    if (paths.length === 0) return null;
    return (
      `Not merged, as the project's git ignores them: ${someOf(paths)}. If source code of the work is among these, have the executor add ` +
      `that, and no file with keys, in ${folder} with "git add -f", commit, and merge again`
    );
  }

  /** The same for files in submodules: an executor commits those on their own, or forgets it. */
  async #strayInSubmodules(folder: string, top: string): Promise<string | null> {
    if (folder === top || !existsSync(join(folder, '.gitmodules'))) return null;
    const changes = await gitChanges(folder).catch(() => []); // it may be gone
    const paths = changes.filter(({ hasLeftovers }) => hasLeftovers).map(({ path }) => path);
    if (paths.length === 0) return null;
    return (
      `Not merged, as they are committed nowhere: untracked files in the submodules ${someOf(paths)}. If source code of the ` +
      `work is among these, have the executor commit it in there, then the submodule in ${folder}, and merge again`
    );
  }

  /** The next start does this for a merge in whose middle the app was killed. */
  async undoUnfinishedMerge(): Promise<void> {
    if (!(await this.isRepo())) return; // any more
    await this.inTurn(async () => undoUnfinishedMerge(await checkoutOf(this.root)));
  }

  /** What is merged. Of a bare commit, nobody knows whose work it is. */
  async #refOf(from: string): Promise<string> {
    const ref = await this.findRef(from);
    if (!ref) throw new MergeRefusal(`There is no branch "${from}".`);
    return ref;
  }

  async #commitOf(name: string): Promise<string> {
    return (await this.git('rev-parse', `${name}^{commit}`)).trim();
  }

  /** The commit of a branch; empty when there is none. One that only a remote has, git makes when it is checked out. */
  async #tipOf(branch: string): Promise<string> {
    const refs = [`refs/heads/${branch}`, `refs/remotes/*/${branch}`];
    return (await this.git('for-each-ref', '--format=%(objectname)', ...refs)).split('\n')[0]!;
  }
}
