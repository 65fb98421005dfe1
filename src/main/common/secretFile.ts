import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { chmod, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Readers see the old file or the whole new one, and only the owner can read it. */
export const writeSecretFileAtomic = (targetPath: string, data: string | Uint8Array): Promise<void> =>
  writeSecretFilesAtomic([[targetPath, data]]);

/** Where one cannot be written, as on a full disk, all stay as they were. */
export const writeSecretFilesAtomic = async (files: [targetPath: string, data: string | Uint8Array][]) => {
  const drafts = files.map(([targetPath, data]) => {
    const temporary = join(dirname(targetPath), `.${randomBytes(9).toString('hex')}.tmp`);
    return { temporary, targetPath, data };
  });
  try {
    for (const { temporary, targetPath, data } of drafts) {
      // Else a power cut may leave a new file empty. Where it replaces another, file systems see to that themselves.
      await writeFile(temporary, data, { flag: 'wx', mode: 0o600, flush: !existsSync(targetPath) });
      await chmod(temporary, 0o600); // the process's mask may have taken more away
    }
    for (const { temporary, targetPath } of drafts) await rename(temporary, targetPath);
  } catch (error) {
    for (const { temporary } of drafts) await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
};

/** Before it is replaced: with the right key, what cannot be opened now may still be. */
export const moveAside = (targetPath: string): Promise<void> =>
  rename(targetPath, `${targetPath}.damaged-${Date.now()}`).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
  });
