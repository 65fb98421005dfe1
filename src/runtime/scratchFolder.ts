import { mkdtemp, readdir, rm } from 'node:fs/promises';
import path from 'node:path';
import { pidAlive } from './pidAlive.ts';
import { privateFolder } from './privateFolder.ts';

const ourPlace = () => privateFolder('evu-scratch');

/**
 * A fresh folder for one task, which its maker deletes. Its name holds our process id: an app that was killed leaves its
 * folders behind, and its next start removes them, or the next task of the same kind. `parent` must be closed to other
 * users, who could turn a folder into a link while it is removed: the person's own files would go.
 */
export const makeScratchFolder = async (prefix: string, parent?: string): Promise<string> => {
  const place = parent ?? (await ourPlace());
  await removeLeftovers(place, prefix);
  return mkdtemp(path.join(place, `${prefix}${process.pid}-`));
};

/** For the start of the app: those of all kinds, but for the ones in a `parent`. */
export const removeOldScratch = async (): Promise<void> => removeLeftovers(await ourPlace());

const removeLeftovers = async (place: string, prefix = ''): Promise<void> => {
  for (const entry of await readdir(place)) {
    const owner = entry.startsWith(prefix) && /^(?:evu-[a-z]+-)?(\d+)-\w{6}$/.exec(entry.slice(prefix.length))?.[1];
    if (!owner || pidAlive(Number(owner))) continue;
    // A browser that ends may still write there. What stays is tried again the next time.
    await rm(path.join(place, entry), { recursive: true, force: true, maxRetries: 5 }).catch(() => {});
  }
};
