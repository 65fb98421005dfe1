/** Whether a CLI answers. */
import { run } from '../cli/run.ts';
import type { MaestroDetection } from './contract.ts';

export const probeOk = async (command: string, args: readonly string[], timeoutMs: number): Promise<boolean> =>
  (await run(command, args, { timeoutMs })).ok;

interface Found {
  /** Null when the CLI is not there. */
  version: string | null;
  /** Asked only of a CLI that is there. */
  isLoggedIn: () => boolean | Promise<boolean>;
  absent: string;
  loggedOut: string;
}

export const detectionOf = async ({ version, isLoggedIn, absent, loggedOut }: Found): Promise<MaestroDetection> => {
  if (version === null) return { installed: false, ready: false, reason: absent };
  if (await isLoggedIn()) return { installed: true, version, ready: true };
  return { installed: true, version, ready: false, reason: loggedOut };
};

/** Whether one of these variables holds something, in the maestro's environment or in ours. */
export const hasKey = (env: Readonly<Record<string, string>>, name: string): boolean =>
  Boolean(env[name] || process.env[name]);
