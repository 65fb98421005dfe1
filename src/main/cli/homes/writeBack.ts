/** Brings what an agent CLI has changed in its private home back into the user's real one. */
import { randomBytes } from 'node:crypto';
import type { Stats } from 'node:fs';
import { cp, lstat, mkdir, readdir, readlink, rename, rm } from 'node:fs/promises';
import { dirname, join, posix } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { own } from '@halvek/shared/values';
import { inTurn } from '../../common/inTurn.ts';
import { bringSettingsBack } from './settingsBack.ts';
import { LevelNotOurs, levelStillOurs, openLevel, type OpenLevel } from './level.ts';
import { type Level, type Marker, PRIVATE_DIR_MARKER, stampOf } from './marker.ts';

export interface Home {
  dir: string;
  /** `dir` without links on the way. */
  real: string;
  marker: Marker;
  /** Puts the home's kind before each line. */
  log: (line: string) => void;
}

/** Answers how many entries could not be brought back. */
export const writeBackPrivateDir = async (home: Home): Promise<number> => {
  const tag = new Date().toISOString().replace(/[:.]/g, '-');
  let failures = 0;
  for (const level of home.marker.levels) failures += await writeBackLevel(home, level, tag);
  return failures;
};

const writeBackLevel = async (home: Home, level: Level, tag: string): Promise<number> => {
  let opened: OpenLevel;
  try {
    opened = await openLevel(home.dir, home.real, level.priv);
  } catch (error) {
    if (error instanceof LevelNotOurs) {
      await dropForeignLevel(home, level, error);
      return 0;
    }
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return 0;
    home.log(`could not open ${join(home.dir, level.priv)}: ${String(error)}`);
    return 1;
  }

  let failures = 0;
  try {
    for (const name of await readdir(opened.via).catch((): string[] => [])) {
      const isSettings = name === level.settings;
      if (name === PRIVATE_DIR_MARKER || level.skip.includes(name) || level.only?.includes(name) === false) continue;
      const shown = join(opened.path, name);
      const real = join(level.real, name);
      try {
        if (isSettings) await bringSettingsBack(join(home.dir, name), join(opened.via, name), real);
        else
          await writeBackEntry(
            home,
            opened,
            { name, shown, real, before: own(home.marker.stamps, level.prefix + name) },
            tag,
          );
      } catch (error) {
        if (error instanceof LevelNotOurs) {
          home.log(`private dir level ${error.at} ${error.why}; stopped its write-back`);
          break;
        }
        failures++;
        home.log(`could not write back ${shown} to ${real}: ${String(error)}`);
      }
    }
  } finally {
    await opened.close();
  }
  return failures;
};

interface Entry {
  name: string;
  shown: string;
  real: string;
  /** The real entry's stamp from before the run. */
  before: unknown;
}

const writeBackEntry = async ({ log }: Home, level: OpenLevel, entry: Entry, tag: string): Promise<void> => {
  const { shown, real, before = null } = entry;
  const source = join(level.via, entry.name);
  const found = await lookAt(source);
  if (!found) return;
  if (found.isSymbolicLink() && (await readlink(source)) === real) return; // the CLI wrote through our link
  if (isSpecial(found)) return log(`${shown} is a socket/FIFO/device; not written back`);

  const requireOurs = async () => {
    if (!(await levelStillOurs(level))) throw new LevelNotOurs(level.path, 'was replaced during the write-back');
  };
  // Two homes that end together must not both find the file unchanged.
  await inTurn(real, async () => {
    await requireOurs();
    const now = await stampOf(real);
    const isReplaceable = now === null || (now.kind !== 'dir' && !found.isDirectory());
    if (isReplaceable && isDeepStrictEqual(before, now)) return moveInto(source, real, shown, log);
    const saved = await freeName(`${real}.evu-conflict-${tag}`);
    await moveInto(source, saved, shown, log);
    log(
      `${real} changed while the session ran (or cannot be replaced); kept it and saved the session's version as ${saved}`,
    );
  });
  await requireOurs();
  await rm(source, { recursive: true, force: true });
};

/** null when there is nothing. */
const lookAt = (path: string) => lstat(path).catch(() => null);

const isSpecial = (found: Stats) => !found.isFile() && !found.isDirectory() && !found.isSymbolicLink();

const freeName = async (wanted: string) => {
  let name = wanted;
  for (let n = 2; await lookAt(name); n++) name = `${wanted}-${n}`;
  return name;
};

/** Copies the entry beside its place, then puts it there in one step. The caller deletes the source. */
const moveInto = async (source: string, destination: string, shown: string, log: Home['log']): Promise<void> => {
  await mkdir(dirname(destination), { recursive: true });
  const copy = `${destination}.evu-tmp-${randomBytes(8).toString('hex')}`;
  try {
    await cp(source, copy, {
      recursive: true,
      verbatimSymlinks: true,
      preserveTimestamps: true,
      force: false,
      errorOnExist: true,
      filter: async (path) => {
        const found = await lookAt(path);
        if (!found || !isSpecial(found)) return true;
        log(`${shown}${path.slice(source.length)} is a socket/FIFO/device; not written back`);
        return false;
      },
    });
    await rename(copy, destination);
  } catch (error) {
    await rm(copy, { recursive: true, force: true }).catch(() => {});
    throw error;
  }
};

/** Whatever stands in the place of a level is never followed. A link there is deleted, anything else left. */
const dropForeignLevel = async (home: Home, { priv }: Level, { at, why }: LevelNotOurs): Promise<void> => {
  home.log(`private dir level ${at} ${why}; skipped its write-back and never followed it`);
  if (!priv) return;
  await removeInside(home, priv, (found) => found.isSymbolicLink());
};

/** Deletes one entry of the home, if its folder is still ours. Failures are ignored: the home stays anyway. */
export const removeInside = async (
  home: Home,
  path: string,
  isMeant: (found: Stats) => boolean = () => true,
): Promise<void> => {
  const parent = await openLevel(home.dir, home.real, posix.dirname(path)).catch(() => null);
  if (!parent) return;
  try {
    const entry = join(parent.via, posix.basename(path));
    const found = await lookAt(entry);
    if (found && isMeant(found) && (await levelStillOurs(parent))) await rm(entry, { force: true });
  } catch {
    // Nothing else can be done, and the home's own deletion may still take it away.
  } finally {
    await parent.close();
  }
};
