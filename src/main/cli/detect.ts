/** Which agent CLIs this machine has. It only looks: each one is started with "--version" and nothing else. */
import { stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { relative } from 'node:path';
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

const keysOf = ({ openaiApiKey, geminiApiKey }: ServiceKeys) => ({
  OPENAI_API_KEY: openaiApiKey,
  GEMINI_API_KEY: geminiApiKey,
});

const pathOf = (bin: string) => (isWindows ? searchOnWindows(bin) : resolveOnPath(bin));

/** What the person has to type for a program: all of its path, where their terminal would not find it by its name. */
const typedIn = async (terminalPath: string | undefined, bin: string, path: string): Promise<string> => {
  if (isWindows || terminalPath === undefined || (await resolveOnPath(bin, terminalPath))) return bin;
  const inHome = relative(homedir(), path);
  const short = inHome.startsWith('..') ? path : `~/${inHome}`;
  return short.replace(/[^\w@%+=:,./~-]/g, '\\$&');
};

/** Asks all at once, and never fails. `terminalPath` is the PATH of the person's own terminals. */
export const detectClis = (keys: ServiceKeys = {}, terminalPath?: string): Promise<CliInfo[]> =>
  Promise.all(
    PROBES.map(async ({ adapter, bin }): Promise<CliInfo> => {
      const absent = { adapter, installed: false, version: null, ...NOT_APPLICABLE, path: null };
      try {
        const path = await pathOf(bin);
        if (!path) return absent;
        // On Windows the name leads to the script that can be started; the first path found may be another.
        const program = isWindows ? bin : path;
        const command = await typedIn(terminalPath, bin, path);
        const [version, readiness] = await Promise.all([
          versionOf(program),
          readinessFor(adapter, keysOf(keys), command),
        ]);
        return { adapter, installed: true, version, ...readiness, path };
      } catch {
        return absent;
      }
    }),
  );

/**
 * Another text whenever `detectClis` would find another program, version or login. It starts none of them, so it can be
 * asked at any time.
 */
export const traceClis = async (keys: ServiceKeys = {}): Promise<string> => {
  const traces = PROBES.map(async ({ adapter, bin }) => {
    const path = await pathOf(bin);
    const changedAt = path && (await stat(path).catch(() => null))?.ctimeMs;
    return [path, changedAt, path && (await readinessFor(adapter, keysOf(keys)))];
  });
  return JSON.stringify(await Promise.all(traces));
};
