import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { relaunch } from '../../runtime/relaunch.ts';
import { commandExists } from '../common/program.ts';

/** What a program needs to find the person's desktop. */
const RELAUNCH_ENV = [
  'DISPLAY',
  'WAYLAND_DISPLAY',
  'XAUTHORITY',
  'XDG_RUNTIME_DIR',
  'XDG_SESSION_TYPE',
  'XDG_CURRENT_DESKTOP',
  'DBUS_SESSION_BUS_ADDRESS',
  'LANG',
  'LANGUAGE',
  'HOME',
];

/** Waits until the old process has ended, and then becomes the new one. */
const SCRIPT = 'while kill -0 "$1" 2>/dev/null; do sleep 0.2; done; shift; exec "$@"';

interface Relaunch {
  pid: number;
  execPath: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
}

export const detachedRelaunchArgv = ({ pid, execPath, args, env }: Relaunch): string[] => [
  'systemd-run',
  '--user',
  '--collect',
  '--quiet',
  ...RELAUNCH_ENV.filter((name) => env[name]).map((name) => `--setenv=${name}=${env[name]}`),
  '--',
  '/bin/sh',
  '-c',
  SCRIPT,
  'evu-relaunch',
  String(pid),
  execPath,
  ...args,
];

/**
 * Has the person's service manager start the new version: as a child of the old one it could end with it. False when
 * that is not possible.
 */
export const relaunchOutsideProcessTree = async (relaunch: Relaunch): Promise<boolean> => {
  if (!(await commandExists('systemd-run'))) return false;
  const [bin, ...args] = detachedRelaunchArgv(relaunch);
  const asked = once(spawn(bin!, args, { detached: true, stdio: 'ignore' }), 'exit');
  return asked.then(
    ([code]) => code === 0, // it does not wait for the new version, but a session may have no service manager
    () => false,
  );
};

/** Ends this process, and has the program of `execPath` take its place. */
export const restartInto = async (execPath: string, env: NodeJS.ProcessEnv) => {
  const args = [...process.execArgv, ...process.argv.slice(1)];
  if (!(await relaunchOutsideProcessTree({ pid: process.pid, execPath, args, env }))) relaunch(execPath, args);
  process.exit(0);
};
