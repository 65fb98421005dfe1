import { constants, copyFile, mkdir, readdir, realpath, symlink } from 'node:fs/promises';
import path from 'node:path';

/** Only we write this record; and the settings in a `.git` can name commands that git then runs. */
const NEVER_COPIED = new Set(['.evu-meta.json', '.git']);

/** Copies folders, regular files, and links that stay inside the source. `destination` must not exist yet. */
export const copyTree = async (source: string, destination: string): Promise<void> => {
  const root = await realpath(source);
  await mkdir(destination);
  const copy = await realpath(destination);

  const copyFolder = async (from: string, to: string): Promise<void> => {
    for (const entry of await readdir(from, { withFileTypes: true })) {
      const [original, twin] = [path.join(from, entry.name), path.join(to, entry.name)];
      if (NEVER_COPIED.has(entry.name.toLowerCase()) || original === copy) continue;
      if (entry.isDirectory()) {
        await mkdir(twin);
        await copyFolder(original, twin);
      } else if (entry.isFile()) {
        await copyFile(original, twin, constants.COPYFILE_EXCL);
      } else if (entry.isSymbolicLink()) {
        const target = await realpath(original).catch(() => null);
        if (target?.startsWith(root + path.sep)) await symlink(path.relative(from, target) || '.', twin);
      }
    }
  };
  await copyFolder(root, copy);
};
