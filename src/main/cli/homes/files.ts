/** The user's files, as private homes read and link them. */
import { readFile, stat, symlink } from 'node:fs/promises';
import type { Log } from './privateHome.ts';

/** Windows lets only some users make links. There the run goes on without this one. */
export const linkOrSkip = async (target: string, path: string, log: Log): Promise<void> => {
  try {
    await symlink(target, path);
  } catch (error) {
    if (process.platform !== 'win32') throw error;
    log(`[cli-config] symlink recusado no Windows (${path}); seguindo sem isolamento`);
  }
};

/** Empty when there is no such file; reading a pipe or device in its place could take for ever. */
export const readRegularFile = async (path: string): Promise<string> => {
  try {
    return (await stat(path)).isFile() ? await readFile(path, 'utf8') : '';
  } catch {
    return '';
  }
};
