/** What a private folder says of itself, so that a later start of the app can finish what a crash has cut short. */
import { mkdtempSync, readFileSync, rmSync, type Stats, writeFileSync } from 'node:fs';
import { lstat, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { z } from 'zod';

export const PRIVATE_DIR_MARKER = '.evu-private-dir.json';

/** The file comes from the temporary folder, so it must not be able to name anything outside of its home. */
const inner = z.string().refine((path) => !isAbsolute(path) && !path.split(/[\\/]/).includes('..'));

/** A folder of the home that mirrors a real one. */
const Level = z.object({
  priv: inner,
  real: z.string().refine(isAbsolute),
  prefix: z.string(), // before an entry's name in `stamps`
  skip: z.array(z.string()), // entries that are never written back
  only: z.array(z.string()).optional(), // the only ones that are
  settings: z.string().optional(), // a JSON file of which only the changes are; how it began lies in the home itself
});
export type Level = z.infer<typeof Level>;

const Marker = z.object({
  owner: z.literal('evu'),
  v: z.literal(1),
  kind: z.enum(['grok', 'cursor', 'gemini', 'config']), // the last one is no home: its files serve one run, and nothing goes back
  pid: z.number(),
  started: z.string().optional(), // tells that process from a later one with its number
  createdAt: z.number(),
  levels: z.array(Level), // in the order of the write-back
  secrets: z.array(inner),
  stamps: z.record(z.string(), z.unknown()),
});
export type Marker = z.infer<typeof Marker>;
export type HomeKind = Exclude<Marker['kind'], 'config'>;

/** In ticks since the machine's start, so no change of the clock matters. Undefined where the system does not tell. */
const startOf = (pid: number): string | undefined => {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return stat.slice(stat.lastIndexOf(')') + 2).split(' ')[19]; // the program's name may hold blanks and parentheses
  } catch {
    return undefined;
  }
};

/** Whether the process that has the maker's number now is known to be another one. */
export const isNumberTaken = ({ pid, started }: Marker): boolean => {
  const now = startOf(pid);
  return started !== undefined && now !== undefined && now !== started;
};

export const newMarker = (
  kind: Marker['kind'],
  { levels = [], secrets = [], stamps = {} }: Partial<Pick<Marker, 'levels' | 'secrets' | 'stamps'>> = {},
): Marker => ({
  owner: 'evu',
  v: 1,
  kind,
  pid: process.pid,
  started: startOf(process.pid),
  createdAt: Date.now(),
  levels,
  secrets,
  stamps,
});

/**
 * A new folder, whose name begins with `prefix`, and its marker. Both are made at once: an app that is killed between the
 * two would leave a folder that no later start knows.
 */
export const makeMarkedDir = (prefix: string, marker: Marker): string => {
  const dir = mkdtempSync(prefix);
  try {
    writeFileSync(join(dir, PRIVATE_DIR_MARKER), JSON.stringify(marker), { mode: 0o600 });
    return dir;
  } catch (error) {
    rmSync(dir, { recursive: true, force: true });
    throw error;
  }
};

export const parseMarker = (text: string): Marker | null => {
  try {
    return Marker.safeParse(JSON.parse(text)).data ?? null;
  } catch {
    return null;
  }
};

/** Two equal stamps of a path mean that nobody has changed it meanwhile. */
export interface Stamp {
  kind: 'link' | 'file' | 'dir' | 'other';
  mtimeMs: number;
  size: number;
  ino: number;
  /** The stamp of what a link leads to; null when that is nothing. */
  target?: Stamp | null;
}

const toStamp = (found: Stats): Stamp => ({
  kind: found.isSymbolicLink() ? 'link' : found.isFile() ? 'file' : found.isDirectory() ? 'dir' : 'other',
  mtimeMs: found.mtimeMs,
  size: found.size,
  ino: found.ino,
});

const orNull = () => null;

/** null when there is nothing. */
export const stampOf = async (path: string): Promise<Stamp | null> => {
  const found = await lstat(path).catch(orNull);
  if (!found?.isSymbolicLink()) return found && toStamp(found);
  return { ...toStamp(found), target: await stat(path).then(toStamp, orNull) };
};
