import { chmod, lstat, mkdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';

let lastStamp = 0;

/** A new file for a screenshot. It may show anything, so only this user can read it, and nobody else lay a trap there. */
export const createShotFile = async (prefix: string, content: Uint8Array | string = ''): Promise<string> => {
  const folder = await privateFolder();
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

/** Where the usual folder is another user's, this user has one with a number. */
const privateFolder = async (): Promise<string> => {
  const uid = process.getuid?.() ?? 0; // on Windows, every file has 0
  const usual = path.join(tmpdir(), 'evu-shots');
  for (const folder of [usual, `${usual}-${uid}`]) {
    await mkdir(folder, { recursive: true, mode: 0o700 });
    const found = await lstat(folder);
    if (!found.isDirectory() || found.uid !== uid) continue;
    await chmod(folder, 0o700);
    return folder;
  }
  throw new Error(`${usual} and ${usual}-${uid} are links or another user's. Remove one, or set TMPDIR.`);
};
