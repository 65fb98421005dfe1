/** What is known of a project's branches: where each is checked out, whose it is, and where it began. */
import { lstatSync } from 'node:fs';
import { appendFile, mkdir, readFile } from 'node:fs/promises';
import { dirname, join, normalize, resolve } from 'node:path';
import { inTurn } from '../common/inTurn.ts';
import { type FileChange, git, gitChanges, type GitError } from './git.ts';
import { type Alignment, alignSubmodules } from './submodules.ts';

export type Worktree = { branch: string; path: string; head: string };

export const BRANCHES = 'refs/heads/';

/** Lives for one call; the repository is its only state. */
export class Branches {
  protected readonly root: string;
  protected readonly signal: AbortSignal | undefined;

  /** The signal ends a creation or a merge, whose hooks can take any time. */
  constructor(workspace: string, signal?: AbortSignal) {
    this.root = workspace;
    this.signal = signal;
  }

  /** False also where a repository above ignores the project, as one of settings in the home folder does: no branch would have its files. */
  async isRepo(): Promise<boolean> {
    const answer = await this.git('rev-parse', '--is-inside-work-tree', '--show-prefix').catch(() => '');
    const [isInside, prefix] = answer.split('\n');
    if (isInside !== 'true' || !prefix) return isInside === 'true'; // git takes the top for ignored where its own rules are "*"
    return this.git('check-ignore', '--quiet', '.').then(
      () => false,
      () => true,
    );
  }

  /** The folders that have a branch checked out, the workspace among them. */
  async list(): Promise<Worktree[]> {
    const output = await this.git('worktree', 'list', '--porcelain').catch(() => '');
    return output.split(/\n\n(?=worktree )/).flatMap((record) => {
      const [, path, head, branch] = /^worktree (.+?)\nHEAD (\w+)\nbranch refs\/heads\/([^\n]+)/s.exec(record) ?? [];
      return path ? [{ branch: branch!, path: normalize(path), head: head! }] : []; // there may be line feeds in it
    });
  }

  /** Where the branch's worktree belongs: beside the repository, so that no tool of a project in it comes upon another. */
  async pathFor(branch: string): Promise<string> {
    const top = await this.top().catch(() => this.root); // no repository
    return join(`${top}-worktrees`, branch.replace(/[^A-Za-z0-9._-]/g, '-'));
  }

  /** Where the branch is checked out, be it elsewhere; otherwise where its worktree belongs. */
  async folderOf(branch: string): Promise<string> {
    const worktree = (await this.list()).find((each) => each.branch === branch) ?? (await this.rebasing(branch));
    return worktree?.path ?? (await this.pathFor(branch));
  }

  /** The mission's folder in which a rebase of the branch is under way: until its end, git has a mere commit checked out there. */
  protected async rebasing(branch: string): Promise<Worktree | undefined> {
    const output = await this.git('worktree', 'list', '--porcelain').catch(() => '');
    for (const [, path = '', head = ''] of output.matchAll(/^worktree ([^\n]+)\nHEAD (\w+)\ndetached$/gm)) {
      if (!isOurs(path)) continue; // the user's rebase is theirs to finish
      for (const kind of ['rebase-merge', 'rebase-apply']) {
        const file = await git(path, 'rev-parse', '--git-path', `${kind}/head-name`).catch(() => ''); // it may be gone
        const name = file && (await readFile(resolve(path, file.trim()), 'utf8').catch(() => ''));
        if (name.trim() === BRANCHES + branch) return { branch, path: normalize(path), head };
      }
    }
    return undefined;
  }

  /** The branch that the user has checked out; "HEAD" when there is only a commit. */
  async defaultBranch(): Promise<string> {
    return (await this.currentBranch().catch(() => 'main')) || 'HEAD';
  }

  /** Empty when there is only a commit. Unlike `rev-parse`, it gives the plain name also when a tag has the same. */
  protected async currentBranch(): Promise<string> {
    return (await this.git('branch', '--show-current')).trim();
  }

  /** The user's branch, or their commit when they are on none. */
  protected async checkedOut(): Promise<string> {
    return (await this.currentBranch()) || (await this.git('rev-parse', 'HEAD')).trim();
  }

  /** Fails when git cannot say, as on a drive that is not there: the branch may hold work. */
  protected hasBranch(name: string): Promise<boolean> {
    return this.git('show-ref', '--verify', '--quiet', `refs/heads/${name}`).then(
      () => true,
      (error: GitError) => {
        // With a path after it, the folder belongs to a repository that is not there at the moment.
        if (error.exitCode === 1 || error.message.includes('not a git repository (or any')) return false;
        throw error;
      },
    );
  }

  /** The whole name of a branch, so that git takes no tag of the same name; `null` when there is none. */
  protected async findRef(named: string): Promise<string | null> {
    assertSafeGitRef(named, 'from');
    if (await this.hasBranch(named)) return BRANCHES + named;
    const said = await this.git('rev-parse', '--symbolic-full-name', named, '--').catch(() => '');
    return /^(refs\/.+)\n--\n$/.exec(said)?.[1] ?? null; // a range has two
  }

  /** The mission that the branch was made for; `null` for one of the user's. */
  protected async ownerOf(branch: string): Promise<string | null> {
    return (await this.setting(ownerKey(branch))) || null;
  }

  /** What the user had checked out when the branch was made. Undefined when that is not known, or no longer there. */
  protected async begunOn(branch: string): Promise<string | undefined> {
    const name = await this.setting(begunOnKey(branch));
    return name && (await this.hasBranch(name)) ? name : undefined;
  }

  /** Empty when there is none. */
  protected async setting(key: string): Promise<string> {
    return (await this.git('config', '--get', key).catch(() => '')).slice(0, -1);
  }

  /**
   * Uncommitted work in a folder, without our own files and other checkouts in there. What lies untracked in a submodule is in
   * no merge's way.
   */
  protected async changesIn(folder: string, paths?: readonly string[]): Promise<FileChange[]> {
    return (await this.lookInto(folder, paths)).changes;
  }

  /** The same, and the other checkouts, as paths from the top. */
  protected async lookInto(folder: string, paths: readonly string[] = [':/']) {
    const asked = [...paths, ':(top,exclude,glob)**/.evu/**'];
    const changes = await gitChanges(folder, ...asked);
    // Git names only the uppermost untracked folder: ".claude/" for ".claude/worktrees/fix/".
    const checkouts = changes.some(({ path }) => path.endsWith('/')) ? await this.#checkoutsIn(folder, paths) : [];
    const others = checkouts.map((path) => `:(top,exclude,literal)${path}`);
    const own = others.length > 0 ? await gitChanges(folder, ...asked, ...others) : changes;
    return { changes: own.filter(({ hasLeftovers }) => !hasLeftovers), checkouts };
  }

  /**
   * What git takes for untracked, but is checked out from elsewhere. A submodule that a merge has removed, or that only another
   * branch has: git leaves its folder, and puts it into no stash. Or a worktree that somebody keeps there, as Claude Code does.
   */
  async #checkoutsIn(folder: string, paths: readonly string[]): Promise<string[]> {
    const top = (await git(folder, 'rev-parse', '--show-toplevel')).slice(0, -1);
    const untracked = await git(top, 'ls-files', '--others', '--exclude-standard', '-z', '--', ...paths);
    const isLinked = (path: string) => lstatSync(join(top, path, '.git'), { throwIfNoEntry: false })?.isFile();
    return untracked.split('\0').filter((path) => path.endsWith('/') && isLinked(path));
  }

  /** The list of what stays out of git in this checkout alone. */
  protected async excludeFile(): Promise<string> {
    return this.gitPath('info/exclude');
  }

  protected async gitPath(name: string): Promise<string> {
    return resolve(this.root, (await this.git('rev-parse', '--git-path', name)).slice(0, -1));
  }

  protected async exclude(lines: readonly string[]): Promise<void> {
    const file = await this.excludeFile();
    const text = await readFile(file, 'utf8').catch(() => ''); // a repository need not have one
    const present = new Set(text.split(/\r?\n/));
    const missing = lines.filter((line) => !present.has(line));
    if (missing.length === 0) return;
    await mkdir(dirname(file), { recursive: true });
    await appendFile(file, `${!text || text.endsWith('\n') ? '' : '\n'}${missing.join('\n')}\n`);
  }

  /** The worktree or the merge stands all the same, so a failure is only told. */
  protected async alignSubmodules(top: string, alignment: Alignment): Promise<string | null> {
    const isUsers = alignment.before.length > 0;
    const which = isUsers ? ' with the path of each that the merge changed, as the user may keep others elsewhere' : '';
    return alignSubmodules(top, alignment, this.signal).then(
      (kept) =>
        kept.length === 0
          ? null
          : 'The user has other commits checked out in submodules than the project had recorded, so the merge left ' +
            `these as they were: ${kept.join(', ')}. Tell them via user_notify`,
      (error: Error) => `The submodules in ${top} need "git submodule update --recursive"${which}: ${error.message}`,
    );
  }

  protected async top(): Promise<string> {
    return (await this.git('rev-parse', '--show-toplevel')).slice(0, -1);
  }

  /** Several projects can lie in one repository, and have its checkout in common. */
  protected async inTurn<T>(work: () => Promise<T>): Promise<T> {
    return inTurn(await this.top().catch(() => this.root), work);
  }

  protected git(...args: string[]): Promise<string> {
    return git(this.root, ...args);
  }
}

/** Whether the folder was made for a mission. */
export const isOurs = (path: string) => dirname(path).endsWith('-worktrees');

/** In the repository's own settings, where git removes them with the branch. */
export const begunOnKey = (branch: string) => `branch.${branch}.evuBegunOn`;
export const begunAtKey = (branch: string) => `branch.${branch}.evuBegunAt`;
export const ownerKey = (branch: string) => `branch.${branch}.evuMission`;

/** For git's file of excluded paths: one that means only itself. */
export const asPattern = (path: string) => path.replace(/[\\*?[\]]/g, '\\$&');

export const assertSafeGitRef = (value: string, label: string): void => {
  if (!value.startsWith('-')) return;
  throw new Error(
    `${label} "${value}" starts with "-": refusing to pass it to git, where it would be parsed as an option instead of a ref`,
  );
};
