/** A screen of the test's own, with a window manager, real keys and a real mouse. Needs `realKeys` of systemPackages.ts. */
import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { promisify } from 'node:util';

export const openDisplay = async () => {
  const server = spawn('Xvfb', ['-displayfd', '1', '-noreset', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  const [number] = await once(server.stdout, 'data');
  const env = { DISPLAY: `:${String(number).trim()}` };
  const options = { env: { ...env, PATH: process.env.PATH } };
  spawn('openbox', { ...options, stdio: 'ignore' }); // it ends with the screen
  const run = async (program: string, ...args: (string | number)[]) =>
    (await promisify(execFile)(program, args.map(String), options)).stdout;
  return {
    env,
    run,
    xdotool: (...args: (string | number)[]) => run('xdotool', ...args),
    close: () => void server.kill(),
  };
};
