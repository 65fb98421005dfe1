import { chmod, lstat, mkdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

let lastStamp = 0;

/** A new file for a screenshot. It may show anything, so only this user can read it, and nobody else lay a trap there. */
export const createShotFile = async (prefix: string, content: Uint8Array | string = ''): Promise<string> => {
  const folder = path.join(tmpdir(), 'evu-shots');
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const found = await lstat(folder);
  if (!found.isDirectory() || found.uid !== (process.getuid?.() ?? found.uid)) {
    throw new Error(`${folder} is a link or belongs to another user. Remove it, or set TMPDIR to another folder.`);
  }
  await chmod(folder, 0o700);
  for (;;) {
    lastStamp = Math.max(Date.now(), lastStamp + 1);
    const file = path.join(folder, `${prefix}-${lastStamp}.png`);
    try {
      await writeFile(file, content, { mode: 0o600, flag: 'wx' });
      return file;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error; // else another instance was first
    }
  }
};
