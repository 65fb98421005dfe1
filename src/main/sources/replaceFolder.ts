import { lstatSync, renameSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import path from 'node:path';
import { copyTree } from './copyTree.ts';
import { withStaging } from './folders.ts';

/**
 * Puts a copy of `source` in the place of `destination`, which stays as it is until the copy is whole and `finish` has
 * done with it. So a full disk loses nothing, nor does a source that is the destination itself.
 */
export const replaceFolder = async <T>(
  source: string,
  destination: string,
  finish: (copy: string) => Promise<T>,
): Promise<T> => {
  const parent = path.dirname(destination);
  await mkdir(parent, { recursive: true });
  // Beside the destination, as a rename cannot leave its disk.
  const putInPlace = async (staging: string) => {
    const [fresh, old] = [path.join(staging, 'new'), path.join(staging, 'old')];
    await copyTree(source, fresh);
    const result = await finish(fresh);
    // Without a wait in between, so that nobody finds the place empty.
    const hadOne = lstatSync(destination, { throwIfNoEntry: false });
    if (hadOne) renameSync(destination, old);
    try {
      renameSync(fresh, destination);
    } catch (error) {
      if (hadOne) renameSync(old, destination);
      throw error;
    }
    return result;
  };
  return withStaging('.install-', putInPlace, parent);
};
