/** Missions work on branches of their own, each checked out in a folder beside the project. */
import { existsSync } from 'node:fs';
import { access, appendFile, constants, mkdir, readFile } from 'node:fs/promises';
import { dirname, join, normalize, resolve } from 'node:path';
import { inTurn } from '../common/inTurn.ts';
import { git, type GitError, gitStatus, lookAtStatus, lookWithGit, runGit } from './git.ts';
import { explainFailure } from './merge/explainFailure.ts';
import { inTheWay, someOf } from './merge/inTheWay.ts';
import {
  assertUnedited,
  type Checkout,
  checkoutOf,
  InTheWay,
  mergeBranch,
  MergeRefusal,
  undoUnfinishedMerge,
  whenUnlocked,
} from './merge/mergeBranch.ts';
import { bringsNothing, changesBetween, emptyMerge, LINK, planMerge } from './merge/plan.ts';
import { revertOfMerge, wasDropped } from './merge/takenBack.ts';
import { undoMerge } from './merge/undo.ts';
import { alignSubmodules } from './submodules.ts';

type Worktree = { branch: string; path: string; head: string };
type NewWorktree = Worktree & {
  cwd?: string; // where the project lies in it, when that is a subfolder of its repository
  warning?: string;
};
type MergeResult = { ok: boolean; message: string; into: string };

/** Whom a branch is made for. */
interface Owner {
  mission: string;
  /** What its record names as its branch. */
  branch: string | null;
  /** The branches on which other missions are at work. */
  taken: readonly string[];
}

const BRANCHES = 'refs/heads/';

/** What git keeps in its folder while an operation waits for the user. */
const OPERATIONS = {
  'rebase-merge': 'a rebase',
  'rebase-apply': 'a rebase',
  MERGE_HEAD: 'a merge',
  CHERRY_PICK_HEAD: 'a cherry-pick',
  REVERT_HEAD: 'a revert',
  BISECT_LOG: 'a bisect',
};

/** All agents of a mission share a folder, so the "git add -A" of one would commit what others put there for the app. */
const LEFT_BY_AGENTS = ['**/.evu/evidence/', '**/.evu/skills/'];

/** What package managers put beside the code. Other folders the user may want to commit one day. */
const INSTALLED = /(^|\/)(node_modules|\.?venv)\/$/;

/** Else a stash takes the project memory along, and can't come back once the app has written to it. */
const HOW_TO_STASH = `To stash: git stash push -u -- ':/' ':(top,exclude,glob)**/.evu/**'`;

/** Lives for one call; the repository is its only state. */
export class WorktreeService {
  readonly #root: string;
  readonly #signal: AbortSignal | undefined;

  /** The signal ends a creation or a merge, whose hooks can take any time. */
  constructor(workspace: string, signal?: AbortSignal) {
    this.#root = workspace;
    this.#signal = signal;
  }

  async isRepo(): Promise<boolean> {
    return this.#git('rev-parse', '--is-inside-work-tree').then(
      (answer) => answer.trim() === 'true',
      () => false,
    );
  }

  /** What git says when there is a repository in which it won't work: it may be another user's, or damaged. */
  async refusal(): Promise<string | null> {
    const said = await this.#git('rev-parse', '--git-dir').catch((error: Error) => error.message);
    return /^fatal: (?!not a git repository|cannot change to)/m.test(said) ? said : null;
  }

  /** False after `git init`: there is nothing yet that a branch could start from. */
  async hasCommit(): Promise<boolean> {
    return this.#succeeds('rev-parse', '--verify', '--quiet', 'HEAD');
  }

  /** Where the branch's worktree belongs: beside the repository, so that no tool of a project in it comes upon another. */
  async pathFor(branch: string): Promise<string> {
    const top = await this.#top().catch(() => this.#root); // no repository
    return join(`${top}-worktrees`, branch.replace(/[^A-Za-z0-9._-]/g, '-'));
  }

  /** Where the branch is checked out, be it elsewhere; otherwise where its worktree belongs. */
  async folderOf(branch: string): Promise<string> {
    return (await this.list()).find((worktree) => worktree.branch === branch)?.path ?? (await this.pathFor(branch));
  }

  /** The project's own folder on that branch: a subfolder of the worktree when it is one of the repository. */
  async projectFolderOf(branch: string): Promise<string> {
    const prefix = await this.#prefix().catch(() => ''); // no repository
    return resolve(await this.folderOf(branch), prefix);
  }

  /** For an owner, the branch gets another name when the wanted one holds the work of another mission. */
  async create(named: string, from = 'HEAD', owner?: Owner): Promise<NewWorktree> {
    const wanted = named.replace(/^(?:refs\/)?heads\//, ''); // git would take it for the plain name
    assertSafeGitRef(wanted, 'branch');
    assertSafeGitRef(from, 'from');
    return this.#inTurn(async () => {
      // A second branch under the old name would be taken for all of the mission's work.
      const present = owner?.branch === wanted ? await this.presentName(wanted, owner.mission) : wanted;
      const branch = owner ? await this.#ownName(present, owner) : present;
      const reason =
        present === wanted
          ? `"${wanted}" is the branch of another mission. This one got`
          : `There is no branch "${wanted}" any more. This mission has`;
      const renaming = branch === wanted ? null : `${reason} "${branch}": name that from now on.`;
      const known = (await this.list()).find((worktree) => worktree.branch === branch);
      const prefix = await this.#prefix();
      const withProject = async (worktree: Worktree) => {
        if (!prefix) return worktree;
        const cwd = resolve(worktree.path, prefix);
        await mkdir(cwd, { recursive: true }); // nothing of it may be committed yet
        return { ...worktree, cwd };
      };
      const warned = (worktree: NewWorktree, ...warnings: (string | null)[]): NewWorktree => {
        const warning = [renaming, ...warnings].filter(Boolean).join('\n');
        return warning ? { ...worktree, warning } : worktree;
      };
      if (known && existsSync(known.path)) return warned(await withProject(known), await this.#staleness(known));
      // Before there is a branch: one without an owner is taken for the user's.
      if (owner && !(await this.#hasBranch(branch))) await this.#git('config', ownerKey(branch), owner.mission);
      const path = await this.#freeFolder(branch);
      await this.#exclude([...LEFT_BY_AGENTS, ...(await this.#installedFolders())]);
      if (known) {
        // Somebody deleted the folder, and git still counts on it. One of the user's may lie on a drive that is not
        // there at the moment.
        const isOurs = dirname(known.path).endsWith('-worktrees');
        if (!isOurs) throw new Error(`The branch "${branch}" is checked out in ${known.path}, which does not exist.`);
        await this.#checkOut(branch, path, 'worktree', 'add', '--force', path, branch);
      } else if (await this.#hasBranch(branch)) {
        await this.#checkOut(branch, path, 'worktree', 'add', path, branch);
      } else {
        const begunOn = from === 'HEAD' && (await this.#currentBranch());
        if (begunOn) await this.#git('config', begunOnKey(branch), begunOn);
        await this.#git('config', begunAtKey(branch), (await this.#git('rev-parse', `${from}^{commit}`)).trim());
        await this.#checkOut(branch, path, 'worktree', 'add', '-b', branch, path, from);
      }
      const worktree = await withProject({ branch, path, head: (await git(path, 'rev-parse', 'HEAD')).trim() });
      const submodules = await this.#alignSubmodules(path, await this.#top(), true);
      return warned(worktree, submodules, await this.#staleness(worktree), await this.#lackOfUserWork());
    });
  }

  /** Whether another mission than this one works on the branch, or has done so. */
  async isOthers(named: string, { mission, branch: own, taken }: Owner): Promise<boolean> {
    const ref = await this.#refOf(named).catch(() => BRANCHES + named); // the merge tells what is wrong with it
    const copies = await this.#copiesIn(ref);
    const folder = copies ?? BRANCHES;
    const branch = ref.startsWith(folder) ? ref.slice(folder.length) : named;
    const owner = await this.#ownerOf(branch);
    const isOthers = owner ? owner !== mission : branch !== own && taken.includes(branch);
    return isOthers && (!copies || (await this.#hasUnmergedOf(branch, ref)));
  }

  /** Where git keeps the copies from the remote that this one is from: its name may hold a slash. */
  async #copiesIn(ref: string): Promise<string | undefined> {
    const [first] = /^refs\/remotes\/[^/]+\//.exec(ref) ?? [];
    if (!first) return undefined;
    const folders = (await this.#git('remote')).split('\n').map((remote) => `refs/remotes/${remote}/`);
    return folders.findLast((folder) => ref.startsWith(folder)) ?? first; // sorted: "team/fork" comes after "team"
  }

  /** Whether the two share work that the user's branch lacks. Somebody else may have pushed one of the same name. */
  async #hasUnmergedOf(branch: string, remote: string): Promise<boolean> {
    const base = (...how: string[]) => this.#git('merge-base', ...how, BRANCHES + branch, remote).catch(() => '');
    const shared = ((await base('--fork-point')) || (await base())).trim(); // it may have been rebased since it was pushed
    return shared !== '' && !(await this.#succeeds('merge-base', '--is-ancestor', shared, 'HEAD'));
  }

  /** The mission that the branch was made for; `null` for one of the user's. */
  async #ownerOf(branch: string): Promise<string | null> {
    return (await this.#setting(ownerKey(branch))) || null;
  }

  /** What the mission's branch is called by now: a team may have its own rules for names. */
  async presentName(branch: string, mission: string): Promise<string> {
    const owner = await this.#ownerOf(branch); // another mission may have got the name since
    const names = owner === null || owner === mission ? [branch] : [];
    for (const name of [...names, ...(await this.#branchesOf(mission))]) {
      if (await this.#hasBranch(name)) return name;
    }
    return branch;
  }

  /** Whether the mission has asked for a branch, or would in vain. */
  async needsBranch(mission: string): Promise<boolean> {
    return (await this.#branchesOf(mission)).length > 0 || (await this.refusal()) !== null;
  }

  /** Git keeps the record of an owner with a branch that is renamed. */
  async #branchesOf(mission: string): Promise<string[]> {
    const owned = ['--name-only', '--get-regexp', String.raw`^branch\..*\.evumission$`, `^${mission}$`];
    const keys = await this.#git('config', '-z', ...owned).catch(() => ''); // there is none
    return keys.split('\0').flatMap((key) => /^branch\.(.+)\.evumission$/s.exec(key)?.[1] ?? []);
  }

  /** The wanted name, or that with a number. No mission gets what another one has done, not even after its end. */
  async #ownName(wanted: string, { mission, branch, taken }: Owner): Promise<string> {
    for (let number = 1; ; number++) {
      const name = number === 1 ? wanted : `${wanted}-${number}`;
      const owner = await this.#ownerOf(name);
      if (owner === mission || (!owner && name === branch)) return name;
      if (!(await this.#hasBranch(name))) {
        if (!owner) return name;
        continue; // its mission could not make it yet, and is kept out of the user's folder by this record
      }
      const isUsers = !owner && !taken.includes(name) && !(await this.#setting(begunOnKey(name)));
      if (isUsers && name === wanted) return name;
    }
  }

  /** Beside what was left where the branch belongs: it may be somebody's work. */
  async #freeFolder(branch: string): Promise<string> {
    const path = await this.pathFor(branch);
    const parent = dirname(path);
    const failure = await mkdir(parent, { recursive: true })
      .then(() => access(parent, constants.W_OK))
      .catch((error: Error) => error.message);
    if (failure) {
      throw new Error(
        `The branches of missions are checked out in ${parent}, and nothing can be written there (${failure}). Have the ` +
          'user allow it, or move the project into a folder of its own.',
      );
    }
    for (let number = 1; ; number++) {
      const folder = number === 1 ? path : `${path}-${number}`;
      if (!existsSync(folder)) return folder;
    }
  }

  /** The project may have gone on since the mission last worked. */
  async #staleness({ branch, path }: Worktree): Promise<string | null> {
    const present = await this.#checkedOut();
    const tips = { theirs: BRANCHES + branch, target: 'HEAD' };
    const takenBack = await this.#takenBack(this.#root, branch, present, tips);
    if (takenBack) return `This branch is from earlier. ${takenBack} Do that before any other work.`;
    const missing = Number(await this.#git('rev-list', '--count', 'HEAD', '--not', `refs/heads/${branch}`, '--'));
    if (missing === 0) return null;
    return (
      `This branch is from earlier, and lacks ${missing} commit(s) that the project has by now. ` +
      `Have the first executor merge "${present}" into it in ${path} before any other work.`
    );
  }

  async #lackOfUserWork(): Promise<string | null> {
    const changes = await this.#userChanges(this.#root);
    if (changes === 0) return null;
    return (
      `The user has ${changes} file(s) with uncommitted changes in ${this.#root}, which this branch starts without. ` +
      `Nothing can be merged before they are committed or stashed: tell the user now via user_notify. ${HOW_TO_STASH}`
    );
  }

  /** The folders that have a branch checked out, the workspace among them. */
  async list(): Promise<Worktree[]> {
    const output = await this.#git('worktree', 'list', '--porcelain').catch(() => '');
    return output.split(/\n\n(?=worktree )/).flatMap((record) => {
      const [, path, head, branch] = /^worktree (.+?)\nHEAD (\w+)\nbranch refs\/heads\/([^\n]+)/s.exec(record) ?? [];
      return path ? [{ branch: branch!, path: normalize(path), head: head! }] : []; // there may be line feeds in it
    });
  }

  /** Whether a branch of the user's has all work of this one. One that is gone, or was never made, has none. */
  async isMerged(branch: string): Promise<boolean> {
    const ref = `refs/heads/${branch}`;
    if (!(await this.#hasBranch(branch))) return true;
    const current = await this.#currentBranch();
    const ofMissions = (await this.list()).map((worktree) => worktree.branch).filter((name) => name !== current);
    const holders = (await this.#git('for-each-ref', '--format=%(refname:lstrip=2)', '--contains', ref, 'refs/heads'))
      .split('\n')
      .filter((name) => name && name !== branch && !ofMissions.includes(name));
    const tip = (await this.#git('rev-parse', ref)).trim();
    for (const holder of holders.map((name) => `refs/heads/${name}`)) {
      if (!(await emptyMerge(this.#root, tip, holder))) return (await this.#leftOut(branch, holder)) === null;
    }
    // The host of a team often merges by one new commit, which git takes for other work.
    const target = (await this.#begunOn(branch)) ?? current;
    if (target === branch && (await this.#ownerOf(branch))) return false; // the user looks at a mission's work
    if (!target || holders.includes(target) || !(await bringsNothing(this.#root, BRANCHES + target, tip))) return false;
    // After a revert, git takes the reverted work for merged, and what is newer may only remove some of it.
    const branches = { theirs: tip, target: BRANCHES + target };
    if (await revertOfMerge(this.#root, { ref, begunAt: await this.#setting(begunAtKey(branch)) }, branches))
      return false;
    return (await this.#leftOut(branch, branch)) === null;
  }

  /** The branch that the user has checked out; "HEAD" when there is only a commit. */
  async defaultBranch(): Promise<string> {
    return (await this.#currentBranch().catch(() => 'main')) || 'HEAD';
  }

  async diff(ref: string): Promise<string> {
    try {
      assertSafeGitRef(ref, 'ref');
      return await lookWithGit(this.#root, ['diff', '--stat', ref, '--']);
    } catch (error) {
      return `failed to generate diff: ${(error as Error).message}`;
    }
  }

  /** The state of a folder, as JSON for a model. */
  async status(cwd = '.'): Promise<string> {
    return JSON.stringify(await lookAtStatus(resolve(this.#root, cwd)), null, 2);
  }

  /** The next start does this for a merge in whose middle the app was killed. */
  async undoUnfinishedMerge(): Promise<void> {
    if (!(await this.isRepo())) return; // any more
    await this.#inTurn(async () => undoUnfinishedMerge(await checkoutOf(this.#root)));
  }

  /** Merges a branch into another one, by default into that of the workspace. */
  async merge(named: string, into?: string): Promise<MergeResult> {
    return this.#inTurn(async () => {
      const target = into ?? (await this.defaultBranch());
      const result = (ok: boolean, message: string) => ({ ok, message, into: target });
      if (into === undefined && target === 'HEAD') {
        return result(
          false,
          'The repository has a single commit checked out, no branch, so the merge would be lost. ' +
            'Name the branch to merge into with "into".',
        );
      }
      let from: string;
      try {
        from = await this.#nameOf(named);
        assertSafeGitRef(target, 'into');
      } catch (error) {
        return result(false, (error as Error).message);
      }

      const begunOn = into === undefined ? await this.#begunOn(from) : undefined;
      if (begunOn !== undefined && begunOn !== target) {
        return result(
          false,
          `"${from}" began on "${begunOn}", but the user has "${target}" checked out now. Ask them with ask_user where ` +
            'the work belongs, and name that branch with "into": it will then be checked out.',
        );
      }
      const checkout = await checkoutOf(this.#root);
      const { top } = checkout;
      const explain = async (error: Error) =>
        explainFailure(error, { from, target, root: this.#root, folder: await this.folderOf(from) });
      try {
        await undoUnfinishedMerge(checkout);
        // First what the agents can mend: whoever hears of the user's changes takes the branch for ready.
        await this.#assertReady(top, from, target);
      } catch (error) {
        return result(false, await explain(error as Error));
      }
      const changes = await this.#userChanges(this.#root);
      if (changes > 0) {
        return result(
          false,
          `The working tree has ${changes} file(s) with uncommitted changes. I will not merge over the user's work: ` +
            `tell them via user_notify to commit or stash, then try again. ${HOW_TO_STASH}`,
        );
      }
      const obstacle = await this.#userObstacle();
      if (obstacle) return result(false, obstacle);

      const before = await this.#checkedOut();
      try {
        if (target !== before) await this.#switchTo(checkout, target, this.#signal);
        const isOurs = await mergeBranch(checkout, { name: from, ref: await this.#refOf(from) }, this.#signal);
        if (!isOurs) await this.#assertWhole(top, from, target, 'HEAD');
      } catch (error) {
        const said = await explain(error as Error);
        const left = target === before ? null : await this.#switchTo(checkout, before).catch((reason: Error) => reason);
        return result(
          false,
          left ? `${said}\nThe user had "${before}" checked out, and has not now: ${left.message}` : said,
        );
      }
      const warning = await this.#alignSubmodules(top, await this.folderOf(from), false);
      return result(true, `${from} → ${target}${warning ? `. ${warning}` : ''}`);
    });
  }

  /** Fails with what the agents have to mend in the branch. Nothing of the user's is touched. */
  async #assertReady(top: string, from: string, target: string): Promise<void> {
    const leftOut = await this.#leftOut(from, target);
    if (leftOut) throw new MergeRefusal(leftOut);
    const ours = await this.#tipOf(target);
    if (!ours) {
      throw new MergeRefusal(`"${target}" is not a local branch, so the merge would be lost. Name one with "into".`);
    }
    const theirs = (await this.#git('rev-parse', `${await this.#refOf(from)}^{commit}`)).trim();
    const takenBack = await this.#takenBack(top, from, target, { theirs, target: ours });
    if (takenBack) throw new MergeRefusal(`Nothing was merged. ${takenBack} Then try again.`);
    const plan = await planMerge(top, ours, theirs);
    const hidden = await inTheWay(top, await changesBetween(top, 'HEAD', ours));
    if (hidden.length > 0) {
      throw new MergeRefusal(
        `Nothing was merged. To merge into "${target}", it has to be checked out, and that would replace files of the ` +
          `user's that git does not have: ${someOf(hidden)}. Tell them via user_notify to put these elsewhere, then try again.`,
      );
    }
    const blocked = await inTheWay(top, plan.changes);
    if (blocked.length > 0) {
      const links = plan.changes.filter(({ path, after }) => after?.mode === LINK && blocked.includes(path));
      await this.#exclude(links.map(({ path }) => `/${asPattern(path)}`)); // else they are uncommitted work from then on
      throw new InTheWay(blocked);
    }
    await this.#assertWhole(top, from, target, ours);
  }

  /**
   * By git's own rules, a merge would bring back some of what the user has taken back, and leave out the rest. Says what of
   * it the branch still has, and how the agents mend that.
   */
  async #takenBack(top: string, from: string, target: string, tips: { theirs: string; target: string }) {
    const folder = await this.folderOf(from);
    const begunAt = await this.#setting(begunAtKey(from)); // earlier versions have not noted it
    if (begunAt && (await this.#begunOn(from)) === target && (await wasDropped(top, begunAt, tips))) {
      const begun = begunAt.slice(0, 10);
      return (
        `"${from}" began on the commit ${begun}, which "${target}" has no longer: it was amended, reset or rebased since, and ` +
        'the merge would bring back what was taken out there. Have the executor move its own work over ' +
        `in ${folder}, with "git rebase --onto ${target} ${begun}".`
      );
    }
    const taken = await revertOfMerge(top, { ref: await this.#refOf(from), begunAt }, tips);
    if (!taken) return null;
    return (
      `The commit ${taken.revert} on "${target}" has taken an earlier merge of "${from}" back, and git would ` +
      'bring only what is newer. When the user wants all of it again, have the executor make new commits of it in ' +
      `${folder}, with "git rebase --force-rebase ${taken.merge}^"; otherwise have it merge "${target}" into "${from}" ` +
      'there, which takes out what was reverted.'
    );
  }

  /** Somebody can have committed a merge without its files: then git takes the branch for merged, and brings no more. */
  async #assertWhole(top: string, from: string, target: string, holder: string): Promise<void> {
    const tip = (await this.#git('rev-parse', `${await this.#refOf(from)}^{commit}`)).trim();
    const commit = (await emptyMerge(top, tip, holder))?.slice(0, 10);
    if (!commit) return;
    throw new MergeRefusal(
      `The commit ${commit} on "${target}" says that it merges "${from}", but has none of its changes, so git will not ` +
        `bring them any more. Have the executor make new commits of them in ${await this.folderOf(from)}, with ` +
        `"git rebase --force-rebase ${commit}^", then try again.`,
    );
  }

  /** The plain name of a branch, by which alone its owner, folder and beginning are known. Git takes many more for it. */
  async #nameOf(from: string): Promise<string> {
    const ref = await this.#refOf(from);
    return ref.startsWith(BRANCHES) ? ref.slice(BRANCHES.length) : from;
  }

  /** What is merged, so that git takes no tag of the same name. Of a bare commit, nobody knows whose work it is. */
  async #refOf(from: string): Promise<string> {
    assertSafeGitRef(from, 'from');
    if (await this.#hasBranch(from)) return BRANCHES + from;
    const said = await this.#git('rev-parse', '--symbolic-full-name', from, '--').catch(() => '');
    const [, ref] = /^(refs\/.+)\n--\n$/.exec(said) ?? []; // a range has two
    if (!ref) throw new MergeRefusal(`There is no branch "${from}".`);
    return ref;
  }

  /** The commit of a branch; empty when there is none. One that only a remote has, git makes when it is checked out. */
  async #tipOf(branch: string): Promise<string> {
    const refs = [`refs/heads/${branch}`, `refs/remotes/*/${branch}`];
    return (await this.#git('for-each-ref', '--format=%(objectname)', ...refs)).split('\n')[0]!;
  }

  /** Changes what the user has checked out, or leaves it as it was. */
  async #switchTo(checkout: Checkout, target: string, signal?: AbortSignal): Promise<void> {
    await whenUnlocked(checkout);
    const ours = (await this.#git('rev-parse', 'HEAD')).trim();
    const theirs = (await this.#tipOf(target)) || target;
    const changes = await changesBetween(checkout.top, ours, theirs);
    await assertUnedited(checkout.top, changes);
    const failure = await runGit(this.#root, ['checkout', target, '--'], { signal }).catch((error: Error) => error);
    if ((await this.#checkedOut()) === target) return; // all that failed is a hook
    await undoMerge(checkout.top, { ours, theirs, changes }, { unlocked: () => whenUnlocked(checkout), isFresh: true });
    throw failure;
  }

  /** When a `post-checkout` hook fails, as that of a missing git-lfs does, git fails too, but has done its work. */
  async #checkOut(branch: string, folder: string, ...args: string[]): Promise<void> {
    try {
      await this.#change(...args);
    } catch (error) {
      this.#signal?.throwIfAborted();
      const present = await git(folder, 'branch', '--show-current').catch(() => ''); // it may not exist
      if (present.trim() === branch) return;
      if (!/smudge filter/.test((error as Error).message)) throw error;
      const remedy = `The user may have to go online or sign in: "git lfs pull" in ${this.#root} shows whether that helps.`;
      throw new Error(`${(error as Error).message}\n${remedy}`, { cause: error });
    }
  }

  /** The worktree or the merge stands all the same, so a failure is only told. */
  async #alignSubmodules(top: string, source: string, fills: boolean): Promise<string | null> {
    return alignSubmodules(top, { source, fills, signal: this.#signal }).then(
      () => null,
      (error: Error) => `The submodules in ${top} need "git submodule update --recursive": ${error.message}`,
    );
  }

  async #exclude(lines: readonly string[]): Promise<void> {
    const file = resolve(this.#root, (await this.#git('rev-parse', '--git-path', 'info/exclude')).trim());
    const text = await readFile(file, 'utf8').catch(() => ''); // a repository need not have one
    const present = new Set(text.split(/\r?\n/));
    const missing = lines.filter((line) => !present.has(line));
    if (missing.length === 0) return;
    await mkdir(dirname(file), { recursive: true });
    await appendFile(file, `${!text || text.endsWith('\n') ? '' : '\n'}${missing.join('\n')}\n`);
  }

  /**
   * To run the tests, agents link the project's `node_modules`. A rule for an ignored folder doesn't cover such a link, and
   * their "git add -A" would commit it.
   */
  async #installedFolders(): Promise<string[]> {
    const ignored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
    const paths = (await git(await this.#top(), ...ignored)).split('\0');
    return paths.flatMap((path) => (INSTALLED.test(path) ? [`/${asPattern(path.slice(0, -1))}`] : []));
  }

  /** The project's path in its repository, as "packages/web/"; empty at the top. */
  async #prefix(): Promise<string> {
    return (await this.#git('rev-parse', '--show-prefix')).slice(0, -1);
  }

  async #top(): Promise<string> {
    return (await this.#git('rev-parse', '--show-toplevel')).slice(0, -1);
  }

  /** Several projects can lie in one repository, and have its checkout in common. */
  async #inTurn<T>(work: () => Promise<T>): Promise<T> {
    return inTurn(await this.#top().catch(() => this.#root), work);
  }

  /** A step that may be cancelled. What reads or tidies up must run also after that. */
  #change(...args: string[]): Promise<string> {
    return runGit(this.#root, args, { signal: this.#signal });
  }

  #succeeds(...args: string[]): Promise<boolean> {
    return this.#git(...args).then(
      () => true,
      () => false,
    );
  }

  #git(...args: string[]): Promise<string> {
    return git(this.#root, ...args);
  }

  /** What the user had checked out when the branch was made. Undefined when that is not known, or no longer there. */
  async #begunOn(branch: string): Promise<string | undefined> {
    const name = await this.#setting(begunOnKey(branch));
    return name && (await this.#hasBranch(name)) ? name : undefined;
  }

  /** Empty when there is none. */
  async #setting(key: string): Promise<string> {
    return (await this.#git('config', '--get', key).catch(() => '')).slice(0, -1);
  }

  /** Fails when git cannot say, as on a drive that is not there: the branch may hold work. */
  #hasBranch(name: string): Promise<boolean> {
    return this.#git('show-ref', '--verify', '--quiet', `refs/heads/${name}`).then(
      () => true,
      (error: GitError) => {
        // With a path after it, the folder belongs to a repository that is not there at the moment.
        if (error.exitCode === 1 || error.message.includes('not a git repository (or any')) return false;
        throw error;
      },
    );
  }

  /** Empty when there is only a commit. Unlike `rev-parse`, it gives the plain name also when a tag has the same. */
  async #currentBranch(): Promise<string> {
    return (await this.#git('branch', '--show-current')).trim();
  }

  /** The user's branch, or their commit when they are on none. */
  async #checkedOut(): Promise<string> {
    return (await this.#currentBranch()) || (await this.#git('rev-parse', 'HEAD')).trim();
  }

  /** Work of the user that no changed file shows, and that a checkout would break off or leave behind. */
  async #userObstacle(): Promise<string | null> {
    const gitFolder = resolve(this.#root, (await this.#git('rev-parse', '--git-dir')).trim());
    const operation = Object.entries(OPERATIONS).find(([mark]) => existsSync(join(gitFolder, mark)))?.[1];
    if (operation) {
      return `The user is in the middle of ${operation}: tell them via user_notify to finish it, then try again.`;
    }
    if (!(await this.#git('rev-list', '-1', 'HEAD', '--not', '--branches', '--tags', '--remotes', '--'))) return null;
    return (
      'The user has commits checked out that are on no branch, and the merge would leave them behind: ' +
      'tell them via user_notify to make a branch for them, then try again.'
    );
  }

  /** Work in the folder of a branch that the branch itself does not have. */
  async workBeside(branch: string): Promise<string | null> {
    return this.#leftOut(branch, branch);
  }

  /** Work in the branch's folder that its merge would not bring. An executor may have switched to another branch there. */
  async #leftOut(branch: string, target: string): Promise<string | null> {
    const folder = await this.folderOf(branch);
    if (!existsSync(join(folder, '.git'))) return null;
    const unfinished = await this.#userChanges(folder);
    if (unfinished > 0) {
      return (
        `${folder} has ${unfinished} file(s) with uncommitted changes, which the merge would leave out. ` +
        'Have the executor commit its work there (everything except .evu/), then try again.'
      );
    }
    const known = [branch, target].map((name) => (name.startsWith('refs/') ? name : `refs/heads/${name}`));
    if (!(await git(folder, 'rev-list', '-1', '--ignore-missing', 'HEAD', '--not', ...known, '--'))) return null;
    return (
      `${folder} has commits checked out that are not on "${branch}", which the merge would leave out. ` +
      'Have the executor bring them to that branch, then try again.'
    );
  }

  /** How many changed files are not our own. */
  async #userChanges(folder: string): Promise<number> {
    const ours = ':(top,exclude,glob)**/.evu/**';
    const { staged, modified, created, deleted, conflicted } = await gitStatus(folder, ':/', ours);
    return new Set([...staged, ...modified, ...created, ...deleted, ...conflicted]).size;
  }
}

/** In the repository's own settings, where git removes them with the branch. */
const begunOnKey = (branch: string) => `branch.${branch}.evuBegunOn`;
const begunAtKey = (branch: string) => `branch.${branch}.evuBegunAt`;
const ownerKey = (branch: string) => `branch.${branch}.evuMission`;

/** For git's file of excluded paths: one that means only itself. */
const asPattern = (path: string) => path.replace(/[\\*?[\]]/g, '\\$&');

const assertSafeGitRef = (value: string, label: string): void => {
  if (!value.startsWith('-')) return;
  throw new Error(
    `${label} "${value}" starts with "-": refusing to pass it to git, where it would be parsed as an option instead of a ref`,
  );
};
