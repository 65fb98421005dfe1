/** What a merge would do to a checkout, known before anything there is touched. */
import { mkdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { makeScratchFolder } from '../../../runtime/scratchFolder.ts';
import { git, GitError, runGit } from '../git.ts';

export const LINK = '120000';
export const SUBMODULE = '160000';

export interface FileVersion {
  mode: string;
  id: string;
}

/** `null` where there is no such file. */
export interface Change {
  path: string;
  before: FileVersion | null;
  after: FileVersion | null;
}

export interface MergePlan {
  ours: string;
  theirs: string;
  changes: Change[];
}

export class MergeConflict extends Error {}

export const planMerge = async (top: string, ours: string, theirs: string): Promise<MergePlan> => {
  const merged = await mergedTree(top, ours, theirs);
  return { ours, theirs, changes: await changesBetween(top, ours, merged) };
};

/** Whether one has all changes of the other, by whatever commits. Where they conflict, nobody can tell. */
export const bringsNothing = (top: string, ours: string, theirs: string): Promise<boolean> =>
  planMerge(top, ours, theirs).then(
    ({ changes }) => changes.length === 0,
    () => false,
  );

export const changesBetween = async (top: string, older: string, newer: string): Promise<Change[]> =>
  parseChanges(await git(top, 'diff-tree', '-r', '-z', '--no-renames', older, newer));

export const addedSubmodules = (changes: readonly Change[]): string[] =>
  changes.filter(({ before, after }) => !before && after?.mode === SUBMODULE).map(({ path }) => path);

/**
 * New repositories within the project, of which git would bring no file: whoever creates a project from a template may get
 * one, and "git add" keeps only the number of its commit. True submodules are listed in `.gitmodules`.
 */
export const strayRepositories = async (top: string, { theirs, changes }: MergePlan): Promise<string[]> => {
  const added = addedSubmodules(changes);
  if (added.length === 0) return [];
  const find = ['config', '-z', '--blob', `${theirs}:.gitmodules`, '--get-regexp', String.raw`^submodule\..*\.path$`];
  const listed = (await git(top, ...find).catch(() => '')).split('\0'); // there need not be such a file
  const known = new Set(listed.map((entry) => entry.slice(entry.indexOf('\n') + 1)));
  return added.filter((path) => !known.has(path));
};

/** What is staged. */
export const changesInIndex = async (top: string): Promise<Change[]> =>
  parseChanges(await git(top, 'diff-index', '--cached', '-z', '--no-renames', 'HEAD', '--'));

/** For each file ":100644 000000 <id> <id> D" and its path, a zero after each. */
const parseChanges = (raw: string): Change[] => {
  const fields = raw.split('\0');
  const version = (mode: string, id: string) => (mode === '000000' ? null : { mode, id });
  return fields.flatMap((field, at) => {
    if (at % 2 === 1 || !field) return [];
    const [before = '', after = '', idBefore = '', idAfter = ''] = field.slice(1).split(' ');
    return [{ path: fields[at + 1]!, before: version(before, idBefore), after: version(after, idAfter) }];
  });
};

const mergedTree = async (top: string, ours: string, theirs: string): Promise<string> => {
  try {
    return (await git(top, 'merge-tree', '--write-tree', ours, theirs)).trim();
  } catch (error) {
    if (!(error instanceof GitError)) throw error;
    // First come the tree and the files, then what git says about them.
    if (error.exitCode === 1) throw new MergeConflict(error.message.replace(/^.*?\n\n/s, ''), { cause: error });
    if (error.message.includes('unrelated histories')) throw error;
    return mergedTreeInScratch(top, ours, theirs); // before 2.38, git has no such command
  }
};

const mergedTreeInScratch = async (top: string, ours: string, theirs: string): Promise<string> => {
  const scratch = await makeScratchFolder('evu-merge-');
  const tree = join(scratch, 'tree');
  try {
    await mkdir(tree);
    const gitFolder = (await git(top, 'rev-parse', '--absolute-git-dir')).slice(0, -1);
    const env = { GIT_DIR: gitFolder, GIT_WORK_TREE: tree, GIT_INDEX_FILE: join(scratch, 'index') };
    const run = (...args: string[]) => runGit(tree, args, { env });
    const bases = (await run('merge-base', '--all', ours, theirs)).trim().split('\n');
    await run('read-tree', ours);
    await run('merge-recursive', ...bases, '--', ours, theirs).catch((error: Error) => {
      throw error instanceof GitError && error.exitCode === 1 ? new MergeConflict(error.message) : error;
    });
    return (await run('write-tree')).trim();
  } finally {
    await rm(scratch, { recursive: true, force: true });
  }
};

/**
 * A merge commit that took nothing over, though the branch had something to bring: somebody has committed a merge whose
 * files were not there, maybe with changes of their own. To git, such a branch is merged for ever.
 */
export const emptyMerge = async (top: string, theirs: string, holder: string): Promise<string | null> => {
  const merges = await git(top, 'rev-list', '--merges', '--parents', '--ancestry-path', `${theirs}..${holder}`, '--');
  for (const line of merges.split('\n')) {
    const [merge, first, ...others] = line.split(' ');
    if (!merge || !first || !others.includes(theirs)) continue;
    // In a conflict, the person may have decided against all of it.
    const wanted = await mergedTree(top, first, theirs).catch(() => null);
    if (wanted === null) continue;
    const pathsBetween = async (...trees: [string, string]) =>
      new Set((await changesBetween(top, ...trees)).map(({ path }) => path));
    const due = await pathsBetween(first, wanted);
    if (due.isSubsetOf(await pathsBetween(merge, wanted)) && !due.isSubsetOf(await pathsBetween(first, merge)))
      return merge;
  }
  return null;
};
