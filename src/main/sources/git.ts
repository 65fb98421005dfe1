import { runTool } from './tool.ts';

/** No hook runs, and no address can name a command. */
const GIT_SAFE = ['-c', 'core.hooksPath=/dev/null', '-c', 'protocol.ext.allow=never'];
/** Nobody is there to answer a question for a password. */
const GIT_OPTS = { GIT_TERMINAL_PROMPT: '0', GIT_ASKPASS: '', GIT_CONFIG_NOSYSTEM: '1' };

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
