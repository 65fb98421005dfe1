import { writeFile } from 'node:fs/promises';
import path from 'node:path';
import { privateFolder } from '../../runtime/privateFolder.ts';

let lastStamp = 0;

/** A new file for a screenshot. It may show anything, so only this user can read it, and nobody else lay a trap there. */
export const createShotFile = async (prefix: string, content: Uint8Array | string = ''): Promise<string> => {
  const folder = await privateFolder('evu-shots');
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
