import { readFile, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { inTurn } from './inTurn.ts';

/**
 * Rewrites a file of the user in one step. Whoever changes it at the same time takes turns: each would read it before the
 * others have written it. Where it is missing, `begun` is what it begins as; without that it stays so.
 */
export const changeFile = (path: string, change: (text: string) => string, begun?: string): Promise<void> =>
  inTurn(path, async () => {
    const found = await realpath(path).catch(() => null); // a link stays a link
    if (found === null && begun === undefined) return;
    const target = found ?? path;
    const text = found === null ? begun! : await readFile(target, 'utf8');
    const changed = change(text);
    if (changed === text) return;
    const temporary = `${target}.evu-tmp`;
    await rm(temporary, { force: true }); // left by a crash, perhaps with other rights
    try {
      await writeFile(temporary, changed, { mode: 0o600, flag: 'wx' });
      await rename(temporary, target);
    } catch (error) {
      await rm(temporary, { force: true });
      throw error;
    }
  });
