import { existsSync } from 'node:fs';
import { lstat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { git } from '../git.ts';
import { type Change, LINK, SUBMODULE } from './plan.ts';

const MOST_NAMES = 10;

export const someOf = (paths: readonly string[]): string =>
  paths.slice(0, MOST_NAMES).join(', ') + (paths.length > MOST_NAMES ? ', …' : '');

/** "free", "folder", or the path of what else lies there. */
type Place = 'free' | 'folder' | { path: string };

/**
 * What the user's git ignores, and lies where the changes put new files. Git spares all else, but would replace an `.env`
 * or `node_modules` without a word. A project memory that git does not have counts as ignored: it is no uncommitted work.
 */
export const inTheWay = async (top: string, changes: readonly Change[]): Promise<string[]> => {
  const folders = new Map<string, Promise<Place>>();
  const look = async (path: string): Promise<Place> => {
    const found = await lstat(join(top, path)).catch(() => null);
    if (!found) return 'free';
    return found.isDirectory() ? 'folder' : { path };
  };
  const lookIn = async (path: string): Promise<Place> => {
    const folder = dirname(path);
    if (folder === '.') return look(path);
    if (!folders.has(folder)) folders.set(folder, lookIn(folder));
    const above = await folders.get(folder)!;
    return above === 'folder' ? look(path) : above;
  };

  const taken = new Set<string>();
  for (const { path, before, after } of changes) {
    const place = before || !after ? 'free' : await lookIn(path);
    if (place !== 'free') taken.add(place === 'folder' ? path : place.path);
  }
  const found: string[] = [];
  for (const { path, before, after } of changes) {
    // A file in place of a submodule: git deletes the folder with all that lies in it.
    const isReplaced = before?.mode === SUBMODULE && after && after.mode !== SUBMODULE;
    if (isReplaced && (await hasFilesOfItsOwn(join(top, path)))) found.push(path);
  }
  for (let rest = [...taken]; rest.length > 0; rest = rest.slice(AT_ONCE)) {
    found.push(...(await ignoredAmong(top, rest.slice(0, AT_ONCE))));
  }
  return found;
};

/** Whether files lie in a submodule that git does not have. */
const hasFilesOfItsOwn = async (submodule: string): Promise<boolean> =>
  existsSync(join(submodule, '.git')) && (await git(submodule, 'ls-files', '--others', '--directory')) !== '';

/** As a command line has an end. */
const AT_ONCE = 500;

const ignoredAmong = async (top: string, paths: readonly string[]): Promise<string[]> => {
  const ask = ['ls-files', '--others', '--ignored', '--exclude-standard', '--exclude=.evu/', '--directory', '-z', '--'];
  // A disk may take ".env" and ".ENV" for one name.
  const said = await git(top, ...ask, ...paths.map((path) => `:(top,icase,literal)${path}`));
  // A folder that is ignored as a whole stands for all that lies in it.
  const ignored = said
    .split('\0')
    .filter(Boolean)
    .map((path) => path.toLowerCase().replace(/\/?$/, '/'));
  return paths.filter((path) => {
    const place = `${path.toLowerCase()}/`;
    return ignored.some((one) => place.startsWith(one) || one.startsWith(place));
  });
};

/**
 * Files of the changes that the user has edited, and whose edits don't count as uncommitted work: the project memory, and
 * what git was told to overlook. Git would refuse to replace them, but resets some of the latter all the same.
 */
export const editedAmong = async (
  top: string,
  changes: readonly Change[],
  modified: Promise<readonly string[]>,
): Promise<string[]> => {
  const files = changes.filter(({ before }) => before && before.mode !== SUBMODULE);
  const [known, listed] = await Promise.all([modified, git(top, 'ls-files', '-v', '-z')]);
  // "h" and such for "assume unchanged", "S" for "skip in the work tree": a usual way to keep settings of one's own.
  const overlooked = new Set(
    listed
      .split('\0')
      .filter((line) => /^[a-zS] /.test(line))
      .map((line) => line.slice(2)),
  );
  const edited = files.filter(({ path }) => known.includes(path)).map(({ path }) => path);
  for (const { path, before } of files) {
    if (!overlooked.has(path) || before!.mode === LINK) continue;
    const found = await lstat(join(top, path)).catch(() => null); // a part of the project need not be checked out
    if (found?.isFile() && (await git(top, 'hash-object', '--', path)).trim() !== before!.id) edited.push(path);
  }
  return edited;
};
