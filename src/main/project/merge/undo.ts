import { lstat, readFile, readlink, rmdir, unlink } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { succeeds } from '../../common/succeeds.ts';
import { git, runGit } from '../git.ts';
import { type Change, changesInIndex, type FileVersion, type MergePlan, SUBMODULE } from './plan.ts';

interface Undoing {
  /** Waits for whoever is changing the index. */
  unlocked: () => Promise<void>;
  /** Nobody has had time to shorten a file by hand. */
  isFresh: boolean;
}

/**
 * Takes back what a merge has written, however far it came: after a full disk or a killed git there are files of which
 * git itself knows nothing. It goes by what lies there, so what somebody else has written or staged meanwhile stays.
 * True: git had ended in the middle of its files, where it holds the index.
 */
export const undoMerge = async (top: string, plan: MergePlan, { unlocked, isFresh }: Undoing): Promise<boolean> => {
  const planned = new Map(plan.changes.map((change) => [change.path, change.after]));
  const inIndex = await changesInIndex(top);
  const staged = inIndex.filter(({ path, after }) => {
    const wanted = planned.get(path);
    return wanted !== undefined && wanted?.id === after?.id && wanted?.mode === after?.mode;
  });
  if (staged.length > 0) {
    await unlocked();
    // Git is quicker, but would also reset what others have staged. It refuses when they have edited a merged file.
    if (staged.length === inIndex.length && (await succeeds(git(top, 'reset', '--merge')))) return false;
  }

  // First of all, as a full disk needs the room for everything else.
  const isCut = staged.length === 0; // the index comes after the last file
  const written = await writtenBy(plan, top, ({ before, after }) =>
    isCut ? (isFresh ? [after, before] : [after]) : [],
  );
  for (const path of written) await unlink(join(top, path));
  for (const folder of new Set(written.map(dirname))) await removeEmptyFolders(top, folder);
  if (staged.length > 0) await unstage(top, staged);
  await forgetMerge(top, plan.theirs);

  const missing: string[] = [];
  for (const { path, before, after } of plan.changes) {
    if (after?.mode === SUBMODULE && !before) await removeEmptyFolders(top, path);
    if (before && before.mode !== SUBMODULE && !(await lookAt(top, path))) missing.push(`${path}\0`);
  }
  if (missing.length > 0) {
    await runGit(top, ['checkout-index', '--quiet', '-z', '--stdin'], { input: missing.join('') });
  }
  return isCut && written.length > 0;
};

/** At once: whoever commits now would record a merge that has none of its changes. */
export const forgetEmptyMerge = async (top: string, theirs: string): Promise<void> => {
  if ((await changesInIndex(top)).length === 0) await forgetMerge(top, theirs);
};

export const forgetMerge = async (top: string, theirs: string): Promise<void> => {
  if ((await commitInMerge(top)) === theirs) await git(top, 'merge', '--quit');
};

/** What a merge that waits to be finished brings in; empty when there is none. */
export const commitInMerge = async (top: string): Promise<string> =>
  (await git(top, 'rev-parse', '--verify', '--quiet', 'MERGE_HEAD').catch(() => '')).trim();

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

/**
 * The paths at which a file of the merge lies, or the beginning of what may be cut there: on a full disk, that is also a
 * file which git puts back.
 */
const writtenBy = async (
  { changes }: MergePlan,
  top: string,
  mayBeCut: (change: Change) => readonly (FileVersion | null)[],
): Promise<string[]> => {
  const written: string[] = [];
  const files: Change[] = [];
  for (const change of changes) {
    const { path, after } = change;
    const found = await lookAt(top, path);
    if (!found || found.isDirectory()) continue;
    if (found.isSymbolicLink()) {
      const target = after && (await git(top, 'cat-file', 'blob', after.id));
      if ((await readlink(join(top, path))) === target) written.push(path);
    } else if (found.size === 0 && mayBeCut(change).some((version) => version !== null)) written.push(path);
    else files.push(change);
  }
  if (files.length === 0) return written;
  const input = files.map(({ path }) => `${quoted(path)}\n`).join('');
  const ids = (await runGit(top, ['hash-object', '--stdin-paths'], { input })).split('\n');
  for (const [at, change] of files.entries()) {
    const { path, before, after } = change;
    if (ids[at] === after?.id) written.push(path);
    else if (ids[at] !== before?.id && (await isBeginningOf(mayBeCut(change), top, path))) written.push(path);
  }
  return written;
};

const quoted = (path: string) => `"${path.replace(/["\\]/g, '\\$&').replaceAll('\n', String.raw`\n`)}"`;

const isBeginningOf = async (versions: readonly (FileVersion | null)[], top: string, path: string) => {
  for (const version of versions) {
    if (!version) continue;
    const checkOut = ['cat-file', '--filters', `--path=${path}`, version.id];
    const whole = await runGit(top, checkOut, { encoding: 'latin1' });
    if (whole.startsWith(await readFile(join(top, path), 'latin1'))) return true;
  }
  return false;
};
