import { createWriteStream } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { pipeline } from 'node:stream/promises';
import yauzl, { type Entry } from 'yauzl';

export const MAX_ARCHIVE_BYTES = 256 * 1024 * 1024;
const MAX_ENTRIES = 50_000;

const modeOf = (entry: Entry) => entry.externalFileAttributes >>> 16;
const isLink = (entry: Entry) => (modeOf(entry) & 0o170000) === 0o120000;

/** What macOS keeps of files besides their content. A second folder at the top would hide the one that matters. */
const isMacExtra = ({ fileName }: Entry) => fileName.startsWith('__MACOSX/');

/** Unpacks folders and files, and no links. The reader itself refuses names that climb out and sizes that lie. */
export const extractZip = async (archive: string, folder: string): Promise<void> => {
  const zip = await yauzl.openPromise(archive, { autoClose: false });
  try {
    if (zip.entryCount > MAX_ENTRIES) throw new Error(`the archive holds more than ${MAX_ENTRIES} entries`);
    const entries: Entry[] = [];
    for await (const entry of zip.eachEntry()) if (!isLink(entry) && !isMacExtra(entry)) entries.push(entry);
    if (entries.reduce((sum, entry) => sum + entry.uncompressedSize, 0) > MAX_ARCHIVE_BYTES) {
      throw new Error(`the archive unpacks to more than ${MAX_ARCHIVE_BYTES / 2 ** 20} MiB`);
    }
    await mkdir(folder, { recursive: true });
    for (const entry of entries) {
      const target = path.join(folder, entry.fileName);
      const isFolder = entry.fileName.endsWith('/');
      await mkdir(isFolder ? target : path.dirname(target), { recursive: true });
      if (isFolder) continue;
      const mode = modeOf(entry) & 0o111 ? 0o755 : 0o644;
      await pipeline(await zip.openReadStreamPromise(entry), createWriteStream(target, { flags: 'wx', mode }));
    }
  } finally {
    zip.close();
  }
};
