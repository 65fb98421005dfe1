/** Whether a CLI answers. */
import { run } from '../cli/run.ts';
import type { MaestroDetection } from './contract.ts';

/** A CLI that starts for the first time may unpack itself before it answers. */
export const VERSION_PROBE_MS = 20_000;

/** What the CLI says of its version; null when it is not there or fails. */
export const probeVersion = async (command: string): Promise<string | null> => {
  const { ok, stdout } = await run(command, ['--version'], { timeoutMs: VERSION_PROBE_MS });
  return ok ? stdout.trim() : null;
};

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
