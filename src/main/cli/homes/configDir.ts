/** The private folder of one run. Its files hold the relay's token, so only the user may read them. */
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { makeMarkedDir, newMarker } from './marker.ts';
import { removeConfigDir } from './privateHome.ts';

/** Makes the folder with these files; leaves nothing behind when it can't. A later start of the app finds it. */
export const createConfigDir = async (
  prefix: `evu-${string}-`,
  files: Readonly<Record<string, string>> = {},
): Promise<string> => {
  const folder = makeMarkedDir(join(tmpdir(), prefix), newMarker('config'));
  try {
    for (const [name, text] of Object.entries(files)) await writePrivateFile(join(folder, name), text);
    return folder;
  } catch (error) {
    await removeConfigDir(folder);
    throw error;
  }
};

export const writePrivateFile = (path: string, text: string): Promise<void> => writeFile(path, text, { mode: 0o600 });

/** As people who look into such a file like it. */
export const jsonText = (value: unknown): string => JSON.stringify(value, null, 2);
