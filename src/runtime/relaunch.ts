import { spawn } from 'node:child_process';

const taken: NodeJS.ProcessEnv = {};

/** Takes a secret out of the environment, which every child inherits. Only the app itself, started anew, gets it back. */
export const takeUntilRelaunch = (name: string, env: NodeJS.ProcessEnv): string | undefined => {
  taken[name] = env[name];
  delete env[name];
  return taken[name];
};

/** Starts the app anew, beside this process, which is to end now: the new one waits for the folder that both use. */
export const relaunch = (
  executable = process.execPath,
  args = [...process.execArgv, ...process.argv.slice(1)],
): void => {
  spawn(executable, args, { detached: true, stdio: 'ignore', env: { ...process.env, ...taken } })
    .on('error', console.error)
    .unref();
};
