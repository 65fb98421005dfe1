/** The private folder of one run. Its files hold the relay's token, so only the user may read them. */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MaestroHandle } from './contract.ts';

/** Makes the folder with these files; leaves nothing behind when it can't. */
export const createConfigDir = async (prefix: string, files: Readonly<Record<string, string>>): Promise<string> => {
  const folder = await mkdtemp(join(tmpdir(), prefix));
  try {
    for (const [name, text] of Object.entries(files)) await writePrivateFile(join(folder, name), text);
    return folder;
  } catch (error) {
    await removeFolder(folder);
    throw error;
  }
};

export const writePrivateFile = (path: string, text: string): Promise<void> => writeFile(path, text, { mode: 0o600 });

/** As people who look into such a file like it. */
export const jsonText = (value: unknown): string => JSON.stringify(value, null, 2);

const removeFolder = (folder: string) => rm(folder, { recursive: true, force: true }).catch(() => {});

/** The run counts as over only without its folder: the app may end right after its last run. */
export const removeConfigDirWhenDone = (handle: MaestroHandle, configDir: string): MaestroHandle => ({
  send: (text) => handle.send(text),
  endInput: () => handle.endInput(),
  stop: () => handle.stop(),
  done: handle.done.finally(() => removeFolder(configDir)),
});
