import { chmod, lstat, mkdir } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import path from 'node:path';

/**
 * A folder that only this user can enter, so that nobody else can put links into it. Where the usual one is another
 * user's, this user has one with a number; and where somebody has taken that too, one in the home.
 */
export const privateFolder = async (name: string): Promise<string> => {
  const uid = process.getuid?.() ?? 0; // on Windows, every file has 0
  const usual = path.join(tmpdir(), name);
  for (const folder of [usual, `${usual}-${uid}`, path.join(homedir(), '.evu', name)]) {
    await mkdir(folder, { recursive: true, mode: 0o700 }).catch(() => {}); // a link that leads nowhere, or a file
    const found = await lstat(folder);
    if (!found.isDirectory() || found.uid !== uid) continue;
    await chmod(folder, 0o700);
    return folder;
  }
  throw new Error(`${usual} cannot be used, nor .evu/${name} in your home: they are links or another user's.`);
};
