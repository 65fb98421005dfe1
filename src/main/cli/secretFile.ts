import { randomBytes } from 'node:crypto';
import { chmod, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';

/** Readers see the old file or the whole new one, and only the owner can read it. */
export const writeSecretFileAtomic = async (targetPath: string, data: string | Uint8Array): Promise<void> => {
  const temporary = join(dirname(targetPath), `.${randomBytes(9).toString('hex')}.tmp`);
  try {
    await writeFile(temporary, data, { flag: 'wx', mode: 0o600 });
    await chmod(temporary, 0o600); // the process's mask may have taken more away
    await rename(temporary, targetPath);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
};
