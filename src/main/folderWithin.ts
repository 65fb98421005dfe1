import { mkdir, realpath } from 'node:fs/promises';
import { join, sep } from 'node:path';

/**
 * Makes a folder below `root`, such as `.evu/memory` in a project, and returns its path. A cloned project may hold a
 * link in its place: one that leads out of `root` is refused, since writing there would change files elsewhere.
 */
export const folderWithin = async (root: string, ...names: string[]): Promise<string> => {
  const realRoot = await realpath(root);
  let folder = root;
  for (const name of names) {
    folder = join(folder, name);
    await mkdir(folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
    const real = await realpath(folder);
    if (!real.startsWith(realRoot.endsWith(sep) ? realRoot : realRoot + sep)) {
      throw new Error(`${folder} is a link to ${real}, outside of ${root}. Remove the link, then try again.`);
    }
  }
  return folder;
};
