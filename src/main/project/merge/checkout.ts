/** The folder in which the user works, while their own git may be changing it. */
import { existsSync } from 'node:fs';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { succeeds } from '../../common/succeeds.ts';
import { git } from '../git.ts';

export interface Checkout {
  top: string;
  gitFolder: string;
}

const LOCK = 'index.lock';
/** An editor that looks at the changed files takes the lock for milliseconds, a commit of many files for seconds. */
const LOCK_PATIENCE_MS = 5000;
/** Between freeing the lock and moving HEAD, `git switch` needs a few milliseconds, on a busy machine some hundred. */
const SWITCH_PATIENCE_MS = 1000;
const PAUSE_MS = 50;

export const checkoutOf = async (folder: string): Promise<Checkout> => {
  const said = await git(folder, 'rev-parse', '--show-toplevel', '--absolute-git-dir', '--show-toplevel');
  const [, top, gitFolder] = /^(.+)\n(.+)\n\1\n$/s.exec(said)!; // a path may have line feeds
  return { top: top!, gitFolder: gitFolder! };
};

export const lockOf = ({ gitFolder }: Checkout): string => join(gitFolder, LOCK);

/** Waits for whoever is changing the checkout. */
export const whenUnlocked = async (checkout: Checkout): Promise<void> => {
  const lock = lockOf(checkout);
  for (const deadline = Date.now() + LOCK_PATIENCE_MS; existsSync(lock); await sleep(PAUSE_MS)) {
    if (Date.now() < deadline) continue;
    throw new Error(
      `Another program is changing the user's checkout, such as their own "git commit", or has ended in the middle of ` +
        `that: there is ${lock}. Try again in a minute. If the file is still there then, ask the user with ask_user to ` +
        'delete it once no git runs in the project.',
    );
  }
};

/** The same, and a `git switch` has come to its end: until then, the other branch's files seem to be staged. */
export const whenSteady = async (checkout: Checkout): Promise<void> => {
  for (let pausedMs = 0; ; pausedMs += PAUSE_MS) {
    await whenUnlocked(checkout);
    const isOld = Math.abs(Date.now() - (await writtenAt(checkout))) > SWITCH_PATIENCE_MS;
    if (isOld || pausedMs > SWITCH_PATIENCE_MS || (await hasNothingStaged(checkout))) return;
    await sleep(PAUSE_MS);
  }
};

const MOST_LOOKS = 5;

/** What a look at the files gives while nobody's git changes them. */
export const lookSteadily = async <T>(checkout: Checkout, look: () => Promise<T>): Promise<T> => {
  for (let looks = 1; ; looks++) {
    await whenSteady(checkout);
    const before = await writtenAt(checkout);
    const seen = await look();
    const isSteady = !existsSync(lockOf(checkout)) && (await writtenAt(checkout)) === before;
    if (isSteady || looks === MOST_LOOKS) return seen;
  }
};

/** Each commit, stash and switch writes the index. */
const writtenAt = async ({ gitFolder }: Checkout): Promise<number> => {
  const index = await stat(join(gitFolder, 'index')).catch(() => null); // a repository need not have one
  return index?.mtimeMs ?? 0;
};

export const hasNothingStaged = ({ top }: Checkout): Promise<boolean> =>
  succeeds(git(top, 'diff-index', '--cached', '--quiet', 'HEAD', '--'));
