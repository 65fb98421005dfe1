import { mkdir, readFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { writeSecretFileAtomic } from '../../common/secretFile.ts';
import { parseObject, textOf } from '../../common/jsonFields.ts';

/** Keeps the token with which the desktop grants the next session without its dialog. */
export interface PortalTokenStore {
  /** Never fails. */
  load(): Promise<string | null>;
  save(token: string | null): Promise<void>;
}

export const fileTokenStore = (path: string): PortalTokenStore => ({
  load: async () => textOf(parseObject(await readFile(path, 'utf8').catch(() => ''))?.restoreToken) || null,
  save: async (restoreToken) => {
    await mkdir(dirname(path), { recursive: true });
    await writeSecretFileAtomic(path, JSON.stringify({ restoreToken }));
  },
});
