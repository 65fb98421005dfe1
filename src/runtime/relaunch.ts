import { spawn } from 'node:child_process';

/** Starts the app anew, beside this process, which is to end now: the new one waits for the folder that both use. */
export const relaunch = (
  executable = process.execPath,
  args = [...process.execArgv, ...process.argv.slice(1)],
): void => {
  spawn(executable, args, { detached: true, stdio: 'ignore' }).on('error', console.error).unref();
};
