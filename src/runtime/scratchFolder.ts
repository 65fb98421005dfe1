import { mkdtemp, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { pidAlive } from './pidAlive.ts';
import { privateFolder } from './privateFolder.ts';

/**
 * A fresh folder for one task, which its maker deletes. Its name holds our process id: an app that was killed leaves its
 * folders behind, and the next task of the same kind removes them. `parent` must be closed to other users, who could turn
 * a folder into a link while it is removed: the person's own files would go.
 */
export const makeScratchFolder = async (prefix: string, parent?: string): Promise<string> => {
  const place = parent ?? (await privateFolder('evu-scratch'));
  for (const entry of await readdir(place)) {
    const owner = entry.startsWith(prefix) && /^(\d+)-\w{6}$/.exec(entry.slice(prefix.length))?.[1];
    if (!owner || pidAlive(Number(owner))) continue;
    await rm(path.join(place, entry), { recursive: true, force: true }).catch(() => {}); // the next task tries again
  }
  return mkdtemp(path.join(place, `${prefix}${process.pid}-`));
};
