import { once } from 'node:events';
import { lstat, readdir, rm } from 'node:fs/promises';
import { createConnection } from 'node:net';
import { join } from 'node:path';

/** Removes the sockets of apps that were killed. That of a running app takes a connection. */
export const removeStaleSockets = async (folder: string, isOurs: RegExp): Promise<void> => {
  for (const name of (await readdir(folder)).filter((entry) => isOurs.test(entry))) {
    const path = join(folder, name);
    const found = await lstat(path).catch(() => null);
    if (!found?.isSocket() || found.uid !== process.getuid!()) continue; // anyone can lay something there
    const socket = createConnection(path);
    try {
      await once(socket, 'connect');
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'ECONNREFUSED') await rm(path, { force: true });
    } finally {
      socket.destroy();
    }
  }
};
