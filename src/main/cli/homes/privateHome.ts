/**
 * Some CLIs read their MCP servers from their home folder only. Each run of such a CLI gets a home of its own: links to
 * everything in the user's real one, and the files that we write for this run. Afterwards, whatever the CLI has replaced
 * in it goes back to the real home, and the private one is deleted.
 */
import { lstat, readdir, readFile, realpath, rm, unlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pidAlive } from '../../../runtime/pidAlive.ts';
import { writeSecretFileAtomic } from '../../common/secretFile.ts';
import {
  type HomeKind,
  isNumberTaken,
  type Level,
  makeMarkedDir,
  type Marker,
  newMarker,
  parseMarker,
  PRIVATE_DIR_MARKER,
  type Stamp,
} from './marker.ts';
import { type Home, removeInside, writeBackPrivateDir } from './writeBack.ts';

export type Log = (line: string) => void;
export const warn: Log = (line) => console.warn(line);

export interface PrivateHome {
  dir: string;
  /** What the CLI must be started with. */
  env: Record<string, string>;
  /** Writes back and deletes; only once, however often it is called. Never fails. */
  cleanup: () => Promise<Release>;
}

/** "kept": something could not be written back. The next start of the app tries again. */
export type Release = 'gone' | 'kept';

/** What one kind of home consists of, once its links are made. */
interface HomeContent {
  levels: Level[];
  /** The stamps of the linked entries, by their name after the level's prefix, from just before they were linked. */
  stamps: Map<string, Stamp | null>;
  /** Files to write, by their path in the home. They hold access tokens. */
  files: Record<string, string>;
  env: Record<string, string>;
}

export interface HomePlace {
  /** Lower-case letters, digits and hyphens. */
  label: string;
  parentDir?: string;
  log?: Log;
}

const PRIVATE_DIR_RE = /^evu-[a-z\d-]+-[a-zA-Z\d]{6}$/;

const liveCleanups = new Map<string, PrivateHome['cleanup']>();

/** Makes a home and has `fill` link the user's entries into it. Leaves nothing behind when it fails. */
export const createPrivateHome = async (
  kind: HomeKind,
  { label, parentDir = tmpdir(), log = warn }: HomePlace,
  fill: (dir: string) => Promise<HomeContent>,
): Promise<PrivateHome> => {
  const dir = makeMarkedDir(join(parentDir, `evu-${label}-${kind}-`), newMarker(kind)); // nothing to write back yet
  try {
    const real = await realpath(dir);
    const { levels, stamps, files, env } = await fill(dir);
    const marker = newMarker(kind, { levels, secrets: Object.keys(files), stamps: Object.fromEntries(stamps) });
    await writeSecretFileAtomic(join(dir, PRIVATE_DIR_MARKER), JSON.stringify(marker));
    for (const [name, text] of Object.entries(files)) {
      await writeFile(join(dir, name), text, { flag: 'wx', mode: 0o600 });
    }
    return { dir, env, cleanup: makeCleanup(homeOf(dir, real, marker, log)) };
  } catch (error) {
    await removeConfigDir(dir);
    throw error;
  }
};

const homeOf = (dir: string, real: string, marker: Marker, log: Log): Home => ({
  dir,
  real,
  marker,
  log: (line) => log(`[${marker.kind}] ${line}`),
});

const makeCleanup = (home: Home): PrivateHome['cleanup'] => {
  let release: Promise<Release> | undefined;
  const cleanup = () =>
    (release ??= finishPrivateDir(home).then((result) => {
      if (result === 'gone') liveCleanups.delete(home.dir);
      return result;
    }));
  liveCleanups.set(home.dir, cleanup);
  return cleanup;
};

const finishPrivateDir = async (home: Home): Promise<Release> => {
  const { dir, marker, log } = home;
  const found = await lstat(dir).catch(() => null);
  if (!found) return 'gone';
  if (!found.isDirectory()) {
    const what = found.isSymbolicLink() ? 'is a symlink' : 'is not a directory';
    log(`private dir ${dir} ${what}; skipped its write-back and never followed it`);
    await unlink(dir).catch(() => {});
    return 'gone';
  }
  const failures = await writeBackPrivateDir(home).catch((error: unknown) => {
    log(`write-back of ${dir} failed: ${String(error)}`);
    return 1;
  });
  if (!failures) {
    await removeConfigDir(dir);
    return 'gone';
  }
  for (const path of marker.secrets) await removeInside(home, path);
  const entries = failures === 1 ? 'entry' : 'entries';
  log(`${failures} ${entries} could not be written back; kept ${dir} for the next start's sweep`);
  return 'kept';
};

/** Ends the home that lies there; any other folder is deleted. Never fails. */
export const releaseConfigDir = async (dir: string): Promise<void> => {
  await (liveCleanups.get(dir)?.() ?? removeConfigDir(dir));
};

/**
 * Deletes a folder without following the links in it, also while a program that ends still writes there. The marker goes
 * last: when the app ends meanwhile, its next start still knows what is left. Never fails.
 */
export const removeConfigDir = async (dir: string): Promise<void> => {
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });
  try {
    const names = (await lstat(dir)).isDirectory() ? await readdir(dir) : [];
    const content = names.filter((name) => name !== PRIVATE_DIR_MARKER);
    const removed = await Promise.allSettled(content.map((name) => remove(join(dir, name))));
    if (removed.every(({ status }) => status === 'fulfilled')) await remove(dir);
  } catch {
    // It is gone already, or stays for the next start.
  }
};

interface SweepOptions {
  parentDir?: string;
  processStartMs?: number;
  isAlive?: (pid: number) => boolean;
  log?: Log;
}

/** Releases the homes and deletes the configurations that a killed app has left behind. */
export const sweepStaleConfigDirs = async ({
  parentDir = tmpdir(),
  processStartMs = Date.now() - process.uptime() * 1000,
  isAlive = pidAlive,
  log = warn,
}: SweepOptions = {}): Promise<{ swept: string[]; kept: string[] }> => {
  const swept: string[] = [];
  const kept: string[] = [];
  const realParent = await realpath(parentDir).catch(() => parentDir);
  for (const name of await readdir(parentDir).catch((): string[] => [])) {
    const dir = join(parentDir, name);
    if (!PRIVATE_DIR_RE.test(name) || liveCleanups.has(dir)) continue;
    const marker = await readMarker(dir);
    if (!marker || marker.createdAt >= processStartMs) continue;
    // Our own number on an older home is that of a process which has gone.
    if (marker.pid !== process.pid && isAlive(marker.pid) && !isNumberTaken(marker)) continue;
    const result = await finishPrivateDir(homeOf(dir, join(realParent, name), marker, log));
    (result === 'gone' ? swept : kept).push(dir);
  }
  return { swept, kept };
};

/** null for a folder that is not ours. Anyone can put folders into the temporary folder. */
const readMarker = async (dir: string): Promise<Marker | null> => {
  const path = join(dir, PRIVATE_DIR_MARKER);
  try {
    const folder = await lstat(dir);
    if (!folder.isDirectory() || (process.getuid && folder.uid !== process.getuid())) return null;
    return (await lstat(path)).isFile() ? parseMarker(await readFile(path, 'utf8')) : null;
  } catch {
    return null;
  }
};
