/** Missions work on branches of their own, each checked out in a folder beside the project. */
import { existsSync } from 'node:fs';
import { access, chmod, constants, mkdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';
import { succeeds } from '../common/succeeds.ts';
import {
  asPattern,
  assertSafeGitRef,
  begunAtKey,
  begunOnKey,
  BRANCHES,
  Branches,
  isOurs,
  ownerKey,
  type Worktree,
} from './branches.ts';
import { git, lookAtStatus, lookWithGit, runGit } from './git.ts';
import { MergeService } from './merge/mergeService.ts';
import { type Obstacle, UsersCheckout } from './merge/usersCheckout.ts';

type NewWorktree = Worktree & {
  cwd?: string; // where the project lies in it, when that is a subfolder of its repository
  warning?: string;
  obstacle?: Obstacle; // to its merge
};

/** Whom a branch is made for. */
interface Owner {
  mission: string;
  /** What its record names as its branch. */
  branch: string | null;
  /** The branches on which other missions are at work. */
  taken: readonly string[];
}

/** All agents of a mission share a folder, so the "git add -A" of one would commit what others put there for the app. */
const LEFT_BY_AGENTS = ['**/.evu/evidence/', '**/.evu/skills/'];

/** What package managers put beside the code. Other folders the user may want to commit one day. */
const INSTALLED = /(^|\/)(node_modules|\.?venv)\/$/;

/** The rights of a folder's group, and of everybody else. */
const OF_OTHERS = 0o077;

/** Lives for one call; the repository is its only state. */
export class WorktreeService extends Branches {
  /** What git says when there is a repository in which it won't work: it may be another user's, or damaged. */
  async refusal(): Promise<string | null> {
    const said = await this.git('rev-parse', '--git-dir').catch((error: Error) => error.message);
    return /^fatal: (?!not a git repository|cannot change to)/m.test(said) ? said : null;
  }

  /** False after `git init`: there is nothing yet that a branch could start from. */
  async hasCommit(): Promise<boolean> {
    return this.#succeeds('rev-parse', '--verify', '--quiet', 'HEAD');
  }

  /** The project's own folder on that branch: a subfolder of the worktree when it is one of the repository. */
  async projectFolderOf(branch: string): Promise<string> {
    const prefix = await this.#prefix().catch(() => ''); // no repository
    return resolve(await this.folderOf(branch), prefix);
  }

  /** False when the folder was deleted, or git killed while it filled it: it writes the index after the last file. */
  async isWhole(folder: string): Promise<boolean> {
    if (!existsSync(folder)) return false;
    const index = await git(folder, 'rev-parse', '--git-path', 'index').catch(() => null); // no repository any more
    return index === null || existsSync(resolve(folder, index.slice(0, -1)));
  }

  /** For an owner, the branch gets another name when the wanted one holds the work of another mission. */
  async create(named: string, from = 'HEAD', owner?: Owner): Promise<NewWorktree> {
    const wanted = named.replace(/^(?:refs\/)?heads\//, ''); // git would take it for the plain name
    assertSafeGitRef(wanted, 'branch');
    assertSafeGitRef(from, 'from');
    return this.inTurn(async () => {
      // A second branch under the old name would be taken for all of the mission's work.
      const present = owner?.branch === wanted ? await this.presentName(wanted, owner.mission) : wanted;
      const branch = owner ? await this.#ownName(present, owner) : present;
      const reason =
        present === wanted
          ? `"${wanted}" is the branch of another mission. This one got`
          : `There is no branch "${wanted}" any more. This mission has`;
      const renaming = branch === wanted ? null : `${reason} "${branch}": name that from now on.`;
      const cut = await this.#cutFolder(branch);
      const putAside = cut && (await this.#putAside(cut, branch));
      const known = (await this.list()).find((worktree) => worktree.branch === branch);
      const prefix = await this.#prefix();
      const withProject = async (worktree: Worktree) => {
        if (!prefix) return worktree;
        const cwd = resolve(worktree.path, prefix);
        await mkdir(cwd, { recursive: true }); // nothing of it may be committed yet
        return { ...worktree, cwd };
      };
      const warned = (worktree: NewWorktree, ...warnings: (string | null)[]): NewWorktree => {
        const warning = [renaming, putAside, ...warnings].filter(Boolean).join('\n');
        return warning ? { ...worktree, warning } : worktree;
      };
      if (known && existsSync(known.path)) return warned(await withProject(known), await this.#staleness(known));
      const rebasing = await this.rebasing(branch);
      if (rebasing) {
        const unfinished = `A rebase of this branch is under way in ${rebasing.path}: have the first executor finish it before any other work.`;
        return warned(await withProject(rebasing), unfinished);
      }
      // Before there is a branch: one without an owner is taken for the user's.
      if (owner && !(await this.hasBranch(branch))) await this.git('config', ownerKey(branch), owner.mission);
      const path = await this.#freeFolder(branch);
      await this.exclude([...LEFT_BY_AGENTS, ...(await this.#installedFolders())]);
      await this.#excludeFromOuter(dirname(path));
      if (known) {
        // Somebody deleted the folder, and git still counts on it. One of the user's may lie on a drive that is not
        // there at the moment.
        if (!isOurs(known.path))
          throw new Error(`The branch "${branch}" is checked out in ${known.path}, which does not exist.`);
        await this.#checkOut(branch, path, 'worktree', 'add', '--force', path, branch);
      } else if (await this.hasBranch(branch)) {
        await this.#checkOut(branch, path, 'worktree', 'add', path, branch);
      } else {
        const begunOn = from === 'HEAD' && (await this.currentBranch());
        if (begunOn) await this.git('config', begunOnKey(branch), begunOn);
        const begunAt = (await this.git('rev-parse', `${begunOn ? BRANCHES + begunOn : from}^{commit}`)).trim();
        await this.git('config', begunAtKey(branch), begunAt);
        await this.#checkOut(branch, path, 'worktree', 'add', '-b', branch, path, begunAt); // the user may switch meanwhile
      }
      const worktree = await withProject({ branch, path, head: (await git(path, 'rev-parse', 'HEAD')).trim() });
      const submodules = await this.alignSubmodules(path, {
        source: await this.top(),
        before: [],
        fills: () => true,
      });
      const checkout = new UsersCheckout(this.root);
      const obstacle = await checkout.lackOfNewBranch().catch(() => null); // the branch stands, and its merge looks again
      const made = warned(worktree, submodules, await this.#staleness(worktree), obstacle?.message ?? null);
      return obstacle ? { ...made, obstacle } : made;
    });
  }

  /** Whether another mission than this one works on the branch, or has done so. */
  async isOthers(named: string, { mission, branch: own, taken }: Owner): Promise<boolean> {
    const ref = (await this.findRef(named).catch(() => null)) ?? BRANCHES + named; // the merge tells what is wrong with it
    const copies = await this.#copiesIn(ref);
    const folder = copies ?? BRANCHES;
    const branch = ref.startsWith(folder) ? ref.slice(folder.length) : named;
    const owner = await this.ownerOf(branch);
    const isOthers = owner ? owner !== mission : branch !== own && taken.includes(branch);
    return isOthers && (!copies || (await this.#hasUnmergedOf(branch, ref)));
  }

  /** Where git keeps the copies from the remote that this one is from: its name may hold a slash. */
  async #copiesIn(ref: string): Promise<string | undefined> {
    const [first] = /^refs\/remotes\/[^/]+\//.exec(ref) ?? [];
    if (!first) return undefined;
    const folders = (await this.git('remote')).split('\n').map((remote) => `refs/remotes/${remote}/`);
    return folders.findLast((folder) => ref.startsWith(folder)) ?? first; // sorted: "team/fork" comes after "team"
  }

  /** Whether the two share work that the user's branch lacks. Somebody else may have pushed one of the same name. */
  async #hasUnmergedOf(branch: string, remote: string): Promise<boolean> {
    const base = (...how: string[]) => this.git('merge-base', ...how, BRANCHES + branch, remote).catch(() => '');
    const shared = ((await base('--fork-point')) || (await base())).trim(); // it may have been rebased since it was pushed
    return shared !== '' && !(await this.#succeeds('merge-base', '--is-ancestor', shared, 'HEAD'));
  }

  /** What the mission's branch is called by now: a team may have its own rules for names. */
  async presentName(branch: string, mission: string): Promise<string> {
    const owner = await this.ownerOf(branch); // another mission may have got the name since
    const names = owner === null || owner === mission ? [branch] : [];
    for (const name of [...names, ...(await this.#branchesOf(mission))]) {
      if (await this.hasBranch(name)) return name;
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
    const keys = await this.git('config', '-z', ...owned).catch(() => ''); // there is none
    return keys.split('\0').flatMap((key) => /^branch\.(.+)\.evumission$/s.exec(key)?.[1] ?? []);
  }

  /** The wanted name, or that with a number. No mission gets what another one has done, not even after its end. */
  async #ownName(wanted: string, { mission, branch, taken }: Owner): Promise<string> {
    for (let number = 1; ; number++) {
      const name = number === 1 ? wanted : `${wanted}-${number}`;
      const owner = await this.ownerOf(name);
      if (owner === mission || (!owner && name === branch)) return name;
      if (!(await this.hasBranch(name))) {
        if (!owner) return name;
        continue; // its mission could not make it yet, and is kept out of the user's folder by this record
      }
      const isUsers = !owner && !taken.includes(name) && !(await this.setting(begunOnKey(name)));
      if (isUsers && name === wanted) return name;
    }
  }

  /**
   * With git killed while it filled the folder, most files are missing there, and the next commit would delete them. Git
   * keeps a folder locked until all is in it.
   */
  async #cutFolder(branch: string): Promise<string | null> {
    const records = (await this.git('worktree', 'list', '--porcelain')).split(/\n\n(?=worktree )/);
    const locked = records.find((record) => record.includes(`\nbranch ${BRANCHES}${branch}\nlocked initializing`));
    const [, path] = /^worktree (.+?)\nHEAD /s.exec(locked ?? '') ?? [];
    if (!path || !isOurs(path)) return null;
    return (await this.isWhole(path)) ? null : path;
  }

  /** Agents may have worked there before anybody saw that files were missing. */
  async #putAside(cut: string, branch: string): Promise<string | null> {
    const place = existsSync(cut) ? await this.#freeFolder(branch) : null;
    if (place) {
      await rename(cut, place);
      await rm(join(place, '.git'), { force: true }); // it would lead git to the new folder's index
    }
    await this.git('worktree', 'remove', '-f', '-f', cut); // of which only the record is left
    if (!place) return null;
    return (
      `Git was killed while it filled this branch's folder, so that was made anew. What lay there is now in ${place}: have ` +
      'the first executor look whether it has work that the branch lacks, and delete it if not.'
    );
  }

  /** Beside what was left where the branch belongs: it may be somebody's work. */
  async #freeFolder(branch: string): Promise<string> {
    const path = await this.pathFor(branch);
    const parent = dirname(path);
    const failure = await mkdir(parent, { recursive: true })
      .then(() => this.#closeAsProject(parent))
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

  /** Whom the project keeps out, or the repository that it lies in, the folder beside that keeps out as well. */
  async #closeAsProject(folder: string): Promise<void> {
    const beside = await stat(folder);
    const open = (await stat(await this.top())).mode & (await stat(this.root)).mode;
    const tooOpen = beside.mode & ~open & OF_OTHERS;
    if (tooOpen) await chmod(folder, beside.mode & ~tooOpen & 0o7777).catch(() => {}); // a colleague's is theirs
  }

  /** The project may be a submodule, or a clone within another one, whose "git add -A" would take the folder beside it along. */
  async #excludeFromOuter(parent: string): Promise<void> {
    const outer = new WorktreeService(dirname(parent));
    if (!(await outer.isRepo())) return;
    const line = `/${asPattern((await outer.#prefix()) + basename(parent))}/`;
    await outer.exclude([line]).catch(() => {}); // it may be read-only, and the mission needs nothing of it
  }

  /** The project may have gone on since the mission last worked. */
  async #staleness({ branch, path }: Worktree): Promise<string | null> {
    // In the middle of a rebase of the user's, only a half-way commit is checked out.
    const begunOn = await this.begunOn(branch);
    const target = (await this.currentBranch()) || begunOn;
    const present = target || (await this.checkedOut());
    const tips = { theirs: BRANCHES + branch, target: target ? BRANCHES + target : 'HEAD' };
    const source = { from: branch, ref: tips.theirs, begunOn, folder: path };
    const takenBack = await new MergeService(this.root).takenBack(this.root, source, present, tips);
    if (takenBack) return `This branch is from earlier. ${takenBack} Do that before any other work.`;
    const missing = Number(await this.git('rev-list', '--count', tips.target, '--not', tips.theirs, '--'));
    if (missing === 0) return null;
    return (
      `This branch is from earlier, and lacks ${missing} commit(s) that the project has by now. ` +
      `Have the first executor merge "${present}" into it in ${path} before any other work.`
    );
  }

  async diff(ref: string): Promise<string> {
    try {
      assertSafeGitRef(ref, 'ref');
      return await lookWithGit(this.root, ['diff', '--stat', ref, '--']);
    } catch (error) {
      return `failed to generate diff: ${(error as Error).message}`;
    }
  }

  /** The state of a folder, as JSON for a model. */
  async status(cwd = '.'): Promise<string> {
    return JSON.stringify(await lookAtStatus(resolve(this.root, cwd)), null, 2);
  }

  /** When a `post-checkout` hook fails, as that of a missing git-lfs does, git fails too, but has done its work. */
  async #checkOut(branch: string, folder: string, ...args: string[]): Promise<void> {
    try {
      await this.#change(...args);
    } catch (error) {
      const cut = await this.#cutFolder(branch);
      if (cut) await this.git('worktree', 'remove', '-f', '-f', cut).catch(() => {}); // nobody has worked in it yet
      this.signal?.throwIfAborted();
      const present = await git(folder, 'branch', '--show-current').catch(() => ''); // it may not exist
      if (present.trim() === branch) return;
      if (!/smudge filter/.test((error as Error).message)) throw error;
      const remedy = `The user may have to go online or sign in: "git lfs pull" in ${this.root} shows whether that helps.`;
      throw new Error(`${(error as Error).message}\n${remedy}`, { cause: error });
    }
  }

  /**
   * To run the tests, agents link the project's `node_modules`. A rule for an ignored folder doesn't cover such a link, and
   * their "git add -A" would commit it.
   */
  async #installedFolders(): Promise<string[]> {
    const ignored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory', '-z'];
    const paths = (await git(await this.top(), ...ignored)).split('\0');
    return paths.flatMap((path) => (INSTALLED.test(path) ? [`/${asPattern(path.slice(0, -1))}`] : []));
  }

  /** The project's path in its repository, as "packages/web/"; empty at the top. */
  async #prefix(): Promise<string> {
    return (await this.git('rev-parse', '--show-prefix')).slice(0, -1);
  }

  /** A step that may be cancelled. What reads or tidies up must run also after that. */
  #change(...args: string[]): Promise<string> {
    return runGit(this.root, args, { signal: this.signal });
  }

  #succeeds(...args: string[]): Promise<boolean> {
    return succeeds(this.git(...args));
  }
}
