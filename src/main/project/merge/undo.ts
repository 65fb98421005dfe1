import { lstat, readFile, readlink, rmdir, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { git, runGit } from '../git.ts';
import { type Change, changesInIndex, type FileVersion, type MergePlan, SUBMODULE } from './plan.ts';

/**
 * Takes back what a merge has written, however far it came: after a full disk or a killed git there are files of which
 * git itself knows nothing. It goes by what lies there, so what somebody else has written or staged meanwhile stays.
 */
export const undoMerge = async (top: string, plan: MergePlan, unlocked: () => Promise<void>): Promise<void> => {
  const planned = new Map(plan.changes.map((change) => [change.path, change.after]));
  const inIndex = await changesInIndex(top);
  const staged = inIndex.filter(({ path, after }) => {
    const wanted = planned.get(path);
    return wanted !== undefined && wanted?.id === after?.id && wanted?.mode === after?.mode;
  });
  if (staged.length > 0) {
    await unlocked();
    // Git is quicker, but would also reset what others have staged. It refuses when they have edited a merged file.
    if (staged.length === inIndex.length && (await succeeds(git(top, 'reset', '--merge')))) return;
  }

  // First of all, as a full disk needs the room for everything else.
  const written = await writtenBy(plan, top);
  for (const path of written) await unlink(join(top, path));
  for (const folder of new Set(written.map(dirname))) await removeEmptyFolders(top, folder);
  if (staged.length > 0) await unstage(top, staged);
  await forgetMerge(top, plan.theirs);

  const missing: string[] = [];
  for (const { path, before, after } of plan.changes) {
    if (after?.mode === SUBMODULE && !before) await removeEmptyFolders(top, path);
    if (before && before.mode !== SUBMODULE && !(await lookAt(top, path))) missing.push(`${path}\0`);
  }
  if (missing.length === 0) return;
  await runGit(top, ['checkout-index', '--quiet', '-z', '--stdin'], { input: missing.join('') });
};

/** At once: whoever commits now would record a merge that has none of its changes. */
export const forgetEmptyMerge = async (top: string, theirs: string): Promise<void> => {
  if ((await changesInIndex(top)).length === 0) await forgetMerge(top, theirs);
};

const forgetMerge = async (top: string, theirs: string): Promise<void> => {
  const merging = await git(top, 'rev-parse', '--verify', '--quiet', 'MERGE_HEAD').catch(() => '');
  if (merging.trim() === theirs) await git(top, 'merge', '--quit');
};

const unstage = async (top: string, staged: readonly Change[]): Promise<void> => {
  const lines = staged
    .toSorted((a, b) => Number(a.before !== null) - Number(b.before !== null)) // a folder makes room for a file
    .map(({ path, before, after }) =>
      before ? `${before.mode} ${before.id}\t${path}\0` : `0 ${after!.id.replace(/./g, '0')}\t${path}\0`,
    );
  await runGit(top, ['update-index', '-z', '--index-info'], { input: lines.join('') });
};

const lookAt = (top: string, path: string) => lstat(join(top, path)).catch(() => null);

const removeEmptyFolders = async (top: string, folder: string): Promise<void> => {
  if (folder === '.') return;
  if (await succeeds(rmdir(join(top, folder)))) await removeEmptyFolders(top, dirname(folder));
};

const succeeds = (work: Promise<unknown>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

/**
 * The paths at which a file of the merge lies, or the beginning of a file: on a full disk, git also cuts those that it
 * puts back.
 */
const writtenBy = async ({ changes }: MergePlan, top: string): Promise<string[]> => {
  const written: string[] = [];
  const files: Change[] = [];
  for (const change of changes) {
    const { path, after } = change;
    const found = await lookAt(top, path);
    if (!found || found.isDirectory()) continue;
    if (found.isSymbolicLink()) {
      const target = after && (await git(top, 'cat-file', 'blob', after.id));
      if ((await readlink(join(top, path))) === target) written.push(path);
    } else if (found.size === 0) written.push(path);
    else files.push(change);
  }
  if (files.length === 0) return written;
  const input = files.map(({ path }) => `${path}\n`).join('');
  const ids = (await runGit(top, ['hash-object', '--stdin-paths'], { input })).split('\n');
  for (const [at, { path, before, after }] of files.entries()) {
    if (ids[at] === after?.id) written.push(path);
    else if (ids[at] !== before?.id && (await isBeginningOf([after, before], top, path))) written.push(path);
  }
  return written;
};

const isBeginningOf = async (versions: readonly (FileVersion | null)[], top: string, path: string) => {
  const there = await readFile(join(top, path), 'latin1');
  for (const version of versions) {
    if (!version) continue;
    const checkOut = ['cat-file', '--filters', `--path=${path}`, version.id];
    if ((await runGit(top, checkOut, { encoding: 'latin1' })).startsWith(there)) return true;
  }
  return false;
};
