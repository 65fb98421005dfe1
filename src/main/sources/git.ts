import { runTool } from './tool.ts';

/** No hook runs, and no address can name a command. */
const GIT_SAFE = ['-c', 'core.hooksPath=/dev/null', '-c', 'protocol.ext.allow=never'];
/** Nobody is there to answer a question for a password. Its messages are in English, as we read one of them. */
const GIT_OPTS = { LANGUAGE: 'en', GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: '', GIT_CONFIG_NOSYSTEM: '1' };

const FETCH_MS = 120_000;
const LOCAL_MS = 30_000;

const git = (timeoutMs: number, ...args: string[]) =>
  runTool('git', [...GIT_SAFE, ...args], { timeoutMs, env: { ...process.env, ...GIT_OPTS } });

/** Fetches one commit into the folder: exactly `ref`, or else the newest of the default branch. */
export const fetchRepository = async (address: string, folder: string, ref?: string): Promise<void> => {
  if (ref === undefined) return git(FETCH_MS, 'clone', '-q', '--depth', '1', '--', address, folder);
  await git(LOCAL_MS, 'init', '-q', folder);
  await git(FETCH_MS, '-C', folder, 'fetch', '--depth', '1', '--no-tags', '--', address, ref);
  await git(LOCAL_MS, '-C', folder, 'checkout', '-q', '--detach', 'FETCH_HEAD');
};

/**
 * Fetches the branch, tag or commit that begins the path, and gives the rest of the path: a folder in it. A branch's name
 * can hold slashes itself, which nothing but the repository can tell.
 */
export const fetchTree = async (address: string, folder: string, tree: string): Promise<string> => {
  const names = tree.split('/');
  for (let length = 1; ; length++) {
    try {
      await fetchRepository(address, folder, names.slice(0, length).join('/'));
      return names.slice(length).join('/') || '.';
    } catch (error) {
      if (length === names.length || !/find remote ref/.test((error as Error).message)) throw error;
    }
  }
};
