import type { Dirent } from 'node:fs';
import { readdir, readFile, realpath, stat } from 'node:fs/promises';
import path from 'node:path';
import { SaasBridgeError } from '../../common/saasBridgeError.ts';
import {
  isDeniedPath,
  liesWithin,
  notFound,
  notRegular,
  realOrNull,
  resolveForReading,
  SKIPPED_DIRS,
} from './confine.ts';

const MAX_FILE_BYTES = 1024 * 1024;

/** A link counts as what it leads to, when that lies in the project. null for what is not listed. */
const typeOf = async (entry: Dirent, realRoot: string): Promise<'dir' | 'file' | null> => {
  let found: Pick<Dirent, 'isDirectory' | 'isFile'> | null = entry;
  if (entry.isSymbolicLink()) {
    const real = await realOrNull(path.join(entry.parentPath, entry.name));
    found = real !== null && liesWithin(realRoot, real) ? await stat(real).catch(() => null) : null;
  }
  return found?.isDirectory() ? 'dir' : found?.isFile() ? 'file' : null;
};

export const listFolder = async (root: string, relPath: string, isDenied = isDeniedPath) => {
  const found = await readdir(await resolveForReading(root, relPath, isDenied), { withFileTypes: true }).catch(() => {
    throw notFound(`Directory "${relPath || '.'}" does not exist.`);
  });
  const realRoot = await realpath(root);
  const folder = relPath.replace(/(?<!\/)\/+$/, '');
  const entries = [];
  for (const entry of found) {
    const { name } = entry;
    const file = folder ? `${folder}/${name}` : name;
    const type = SKIPPED_DIRS.includes(name) || isDenied(file) ? null : await typeOf(entry, realRoot);
    if (type) entries.push({ name, path: file, type });
  }
  return entries.sort((a, b) => (a.type === b.type ? a.name.localeCompare(b.name) : a.type === 'dir' ? -1 : 1));
};

/** Of a file that is not huge. */
export const readText = async (root: string, relPath: string, isDenied = isDeniedPath) => {
  const file = await resolveForReading(root, relPath, isDenied);
  const stats = await stat(file).catch(() => null);
  if (!stats) throw notFound(`File "${relPath}" does not exist.`);
  if (!stats.isFile()) throw notRegular(relPath);
  if (stats.size > MAX_FILE_BYTES) {
    const message = `File "${relPath}" has ${stats.size} bytes — the read cap is ${MAX_FILE_BYTES} bytes.`;
    throw new SaasBridgeError(413, 'TOO_LARGE', message);
  }
  return { path: relPath, content: await readFile(file, 'utf8'), mtimeMs: stats.mtimeMs };
};
