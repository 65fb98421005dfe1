/** Whether a CLI answers. */
import { run } from '../cli/run.ts';

/** A CLI that starts for the first time may unpack itself before it answers. */
export const VERSION_PROBE_MS = 20_000;

/** What the CLI says of its version; null when it is not there or fails. */
export const probeVersion = async (command: string): Promise<string | null> => {
  const { ok, stdout } = await run(command, ['--version'], { timeoutMs: VERSION_PROBE_MS });
  return ok ? stdout.trim() : null;
};

export const probeOk = async (command: string, args: readonly string[], timeoutMs: number): Promise<boolean> =>
  (await run(command, args, { timeoutMs })).ok;
