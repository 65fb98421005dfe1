import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pidAlive } from './pidAlive.ts';

/**
 * A fresh folder for one task, which its maker deletes. Its name holds our process id: an app that was killed leaves its
 * folders behind, and the next task of the same kind removes them. Without a path, `prefix` is one in the temporary folder.
 */
export const makeScratchFolder = async (prefix: string): Promise<string> => {
  const start = path.resolve(tmpdir(), prefix);
  const [parent, name] = [path.dirname(start), path.basename(start)];
  for (const entry of await readdir(parent)) {
    const owner = entry.startsWith(name) && /^(\d+)-\w{6}$/.exec(entry.slice(name.length))?.[1];
    if (!owner || pidAlive(Number(owner))) continue;
    await rm(path.join(parent, entry), { recursive: true, force: true }).catch(() => {}); // it may be another user's
  }
  return mkdtemp(`${start}${process.pid}-`);
};
