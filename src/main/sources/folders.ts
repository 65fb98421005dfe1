/** Reading a folder that a stranger has made. */
import { createReadStream } from 'node:fs';
import { readdir, rm, stat } from 'node:fs/promises';
import path from 'node:path';
import { text } from 'node:stream/consumers';
import { makeScratchFolder } from '../../runtime/scratchFolder.ts';
import { isWithin } from '../common/folderWithin.ts';

/** A link may lead to the person's keys, or to a device. */
export const isFileInside = async (folder: string, file: string): Promise<boolean> => {
  try {
    return (await isWithin(folder, file)) && (await stat(file)).isFile();
  } catch {
    return false;
  }
};

/** Far more than the largest file that the app itself writes there. */
const MAX_TEXT_BYTES = 16 * 1024 * 1024;

/** No more of a text than this: it may be of any size. null when it cannot be read. */
export const readStart = (file: string, maxBytes: number): Promise<string | null> =>
  text(createReadStream(file, { encoding: 'utf8', end: maxBytes - 1 })).catch(() => null);

/** null unless it is a regular file inside the folder, and can be read. */
export const readInside = async (folder: string, name: string, maxBytes = MAX_TEXT_BYTES): Promise<string | null> => {
  const file = path.join(folder, name);
  return (await isFileInside(folder, file)) ? readStart(file, maxBytes) : null;
};

/** None when the folder cannot be read. */
export const entriesOf = (folder: string) => readdir(folder, { withFileTypes: true }).catch(() => []);

/** The folders that may hold what is looked for: no links, no hidden ones, no dependencies. */
export const subfoldersOf = async (folder: string): Promise<string[]> =>
  (await entriesOf(folder))
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.') && entry.name !== 'node_modules')
    .map(({ name }) => path.join(folder, name));

/** Gives the work a fresh folder, which is gone afterwards. Without a `parent`, it lies with our other scratch. */
export const withStaging = async <T>(
  prefix: string,
  work: (folder: string) => Promise<T>,
  parent?: string,
): Promise<T> => {
  const folder = await makeScratchFolder(prefix, parent);
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
};
