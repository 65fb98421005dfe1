/** Finds the pictures that the CLIs leave in folders of their own. Links are never followed. */
import { lstat, readdir } from 'node:fs/promises';
import { isAbsolute, join, relative, sep } from 'node:path';

/** Whether a path is the folder or lies in it. Both are absolute, and links are not followed. */
export const liesWithin = (folder: string, path: string): boolean => {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
};

const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);
/** null for one that is gone. */
const modifiedAt = (path: string) =>
  lstat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => null,
  );

export const newestFile = async (folder: string): Promise<string | null> => {
  let newest: { path: string; at: number } | null = null;
  for (const entry of await entriesOf(folder)) {
    if (!entry.isFile()) continue;
    const path = join(folder, entry.name);
    const at = await modifiedAt(path);
    if (at !== null && (!newest || at > newest.at)) newest = { path, at };
  }
  return newest?.path ?? null;
};

const MAX_DEPTH = 5;
const SESSION_IMAGE = /[\\/]images[\\/][^\\/]+\.(?:jpe?g|png|webp)$/i;

/** The first picture below a folder of sessions that was written at `since` or later. */
export const scanSessions = async (folder: string, since: number, depth = 0): Promise<string | null> => {
  if (depth > MAX_DEPTH) return null;
  for (const entry of await entriesOf(folder)) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) {
      const found = await scanSessions(path, since, depth + 1);
      if (found) return found;
    } else if (entry.isFile() && SESSION_IMAGE.test(path) && ((await modifiedAt(path)) ?? 0) >= since) {
      return path;
    }
  }
  return null;
};
