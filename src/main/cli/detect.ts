/** Which agent CLIs this machine has. It only looks: each one is started with "--version" and nothing else. */
import { SPECS } from '@halvek/adapters/specs';
import { type AdapterId, VendorAdapterId } from '@halvek/shared/domain/adapter';
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import { cutText } from '@halvek/shared/values';
import { NOT_APPLICABLE, readinessFor } from './logins.ts';
import { resolveOnPath, searchOnWindows } from '../common/program.ts';
import { run } from '../common/run.ts';

const isWindows = process.platform === 'win32';

/** In the order of the answer. Our own agent CLI has a probe of its own. */
export const PROBES: readonly { adapter: AdapterId; bin: string }[] = [
  ...VendorAdapterId.options.map((adapter) => ({ adapter, bin: SPECS[adapter].bin })),
  { adapter: 'shell', bin: isWindows ? 'powershell' : SPECS.shell.bin },
];

const VERSION_TIMEOUT_MS = 5000;
const VERSION_MAX_LENGTH = 60;

/** The first line of what the program says of its version; null when it fails or says nothing. */
export const versionOf = async (bin: string, env = process.env): Promise<string | null> => {
  const { ok, stdout } = await run(bin, ['--version'], { timeoutMs: VERSION_TIMEOUT_MS, env });
  return ok ? cutText(stdout.trim().split('\n')[0]!, VERSION_MAX_LENGTH) || null : null;
};

/** The keys of the settings, which can take the place of a login. */
export interface ServiceKeys {
  openaiApiKey?: string;
  geminiApiKey?: string;
}

/** Asks all at once, and never fails. */
export const detectClis = ({ openaiApiKey, geminiApiKey }: ServiceKeys = {}): Promise<CliInfo[]> =>
  Promise.all(
    PROBES.map(async ({ adapter, bin }): Promise<CliInfo> => {
      const absent = { adapter, installed: false, version: null, ...NOT_APPLICABLE, path: null };
      try {
        const path = await (isWindows ? searchOnWindows(bin) : resolveOnPath(bin));
        if (!path) return absent;
        // On Windows the name leads to the script that can be started; the first path found may be another.
        const program = isWindows ? bin : path;
        const [version, readiness] = await Promise.all([
          versionOf(program),
          readinessFor(adapter, { OPENAI_API_KEY: openaiApiKey, GEMINI_API_KEY: geminiApiKey }),
        ]);
        return { adapter, installed: true, version, ...readiness, path };
      } catch {
        return absent;
      }
    }),
  );
