import { mkdir, realpath } from 'node:fs/promises';
import { join, sep } from 'node:path';

/** Whether a file lies below a folder also when all links are followed. Fails when one of them does not exist. */
export const isWithin = async (root: string, file: string): Promise<boolean> => {
  const realRoot = await realpath(root);
  return (await realpath(file)).startsWith(realRoot.endsWith(sep) ? realRoot : realRoot + sep);
};

/**
 * Makes a folder below `root`, such as `.evu/memory` in a project, and returns its path. A cloned project may hold a
 * link in its place: one that leads out of `root` is refused, since writing there would change files elsewhere.
 */
export const folderWithin = async (root: string, ...names: string[]): Promise<string> => {
  let folder = root;
  for (const name of names) {
    folder = join(folder, name);
    await mkdir(folder).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EEXIST') throw error;
    });
    if (!(await isWithin(root, folder))) {
      throw new Error(
        `${folder} is a link to ${await realpath(folder)}, outside of ${root}. Remove the link, then try again.`,
      );
    }
  }
  return folder;
};
