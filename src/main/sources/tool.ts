import { run, type RunOptions } from '../common/run.ts';

/** Drops user and password from every web address in the text: people put tokens there. */
export const withoutCredentials = (text: string): string => text.replace(/(https?:\/\/)[^/\s]*@/gi, '$1');

/** Runs a program that fetches something, and fails with what it said. */
export const runTool = async (tool: string, args: readonly string[], options: RunOptions): Promise<void> => {
  const { ok, ended, code, stderr, error } = await run(tool, args, options);
  if (ok) return;
  if (ended === 'timeout') throw new Error(`${tool} timed out after ${options.timeoutMs / 1000} s`);
  if ((error as NodeJS.ErrnoException | undefined)?.code === 'ENOENT') {
    throw new Error(`${tool} is not installed: install it, then try again`);
  }
  if (error) throw new Error(`${tool} could not be started: ${error.message}`);
  throw new Error(withoutCredentials(stderr.slice(-2000).trim()) || `${tool} ended with code ${code}`);
};
