/** Installs the agent CLIs that a new user lacks, each with its vendor's own installer. */
import { existsSync } from 'node:fs';
import { access, constants, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { dirname, isAbsolute, join } from 'node:path';
import { stripVTControlCharacters } from 'node:util';
import type {
  DependencyId,
  DependencyInstallProgress,
  DependencyInstallResult,
  DependencyStatus,
} from '@halvek/shared/domain/dependencies';
import { lineSplitter } from '@halvek/shared/lines';
import { lazy } from '../common/lazy.ts';
import { detectClis, type ServiceKeys } from './detect.ts';
import { createConfigDir } from './homes/configDir.ts';
import { removeConfigDir } from './homes/privateHome.ts';
import { run, type RunResult } from '../common/run.ts';

const PLAYWRIGHT_VERSION = '1.62.1';
const INSTALL_TIMEOUT_MS = 300_000;
/** What npm and Node print behind the reason of a failure. */
const AFTER_THE_REASON = /A complete log of this run|^\s+at /;

type Step = readonly [bin: string, ...args: string[]];

interface Dependency {
  label: string;
  /** As people would type it. */
  command: string;
  /** One program after another, each only if the last one has succeeded. `folder` is private to the installation. */
  steps: (folder: string) => Step[];
}

/** `place` holds the options that lead it into another than npm's global folder. */
const npmPackage = (label: string, name: string, place: string[]): Dependency => {
  const step = ['npm', 'install', '-g', ...place, name] as const;
  return { label, command: step.map((word) => word.replace(`${homedir()}/`, '~/')).join(' '), steps: () => [step] };
};

/** Whether the folder can be written, or else be made. */
const isWritable = (folder: string): Promise<boolean> =>
  access(folder, constants.W_OK).then(
    () => true,
    ({ code }: NodeJS.ErrnoException) => code === 'ENOENT' && isWritable(dirname(folder)),
  );

/** Empty when npm does not tell. */
const npmPath = async (setting: string): Promise<string> => {
  const { ok, stdout } = await run('npm', ['config', 'get', setting], { timeoutMs: 10_000, cwd: homedir() });
  return ok && isAbsolute(stdout) ? stdout.trim() : '';
};

/** On an ordinary Linux account, npm's global folder belongs to root. The one in the home folder is on our PATH. */
const writablePlace = async (): Promise<string[]> => {
  const prefix = process.platform === 'win32' ? '' : await npmPath('prefix');
  if (!prefix) return [];
  const writable = await Promise.all(['lib/node_modules', 'bin'].map((folder) => isWritable(join(prefix, folder))));
  if (!writable.includes(false)) return [];
  // npm looks for the machine's settings (a proxy, a company's certificate) below the prefix, and would lose them.
  const settings = await npmPath('globalconfig');
  return ['--prefix', join(homedir(), '.npm-global'), ...(existsSync(settings) ? ['--globalconfig', settings] : [])];
};

/** Downloaded as a whole first: of a connection that breaks, no half of a script may run. */
const vendorScript = (label: string, command: string, url: string): Dependency => ({
  label,
  command,
  steps: (folder) => {
    const script = join(folder, 'install.sh');
    return [
      ['curl', '--proto', '=https', '-fsSL', '--output', script, url],
      ['bash', script],
    ];
  },
});

const GROK_SCRIPT = 'https://x.ai/cli/install.sh';
const CURSOR_SCRIPT = 'https://cursor.com/install';

/** In the order in which they are shown. */
const dependenciesWith = (place: string[]): Readonly<Record<DependencyId, Dependency>> => ({
  claude: npmPackage('Claude Code', '@anthropic-ai/claude-code', place),
  codex: npmPackage('Codex CLI', '@openai/codex', place),
  gemini: npmPackage('Gemini CLI', '@google/gemini-cli', place),
  grok: vendorScript('Grok CLI', `curl -fsSL ${GROK_SCRIPT} | bash`, GROK_SCRIPT),
  cursor: vendorScript('Cursor CLI', `curl ${CURSOR_SCRIPT} -fsS | bash`, CURSOR_SCRIPT),
  playwright: {
    label: 'Playwright',
    command: `npx playwright@${PLAYWRIGHT_VERSION} install chromium`,
    steps: () => [['npx', '--yes', `playwright@${PLAYWRIGHT_VERSION}`, 'install', 'chromium']],
  },
});

interface DependencyInstallerOptions {
  detectClis?: typeof detectClis;
  browserCache?: string;
  timeoutMs?: number;
  /** Installers make new folders and add them to the shell's PATH; without it, we would not find what they installed. */
  refreshPath?: () => Promise<unknown>;
}

export class DependencyInstaller {
  readonly #options: Required<DependencyInstallerOptions>;
  readonly #dependencies = lazy(() => writablePlace().then(dependenciesWith));
  #last: Promise<unknown> = Promise.resolve();

  constructor(options: DependencyInstallerOptions = {}) {
    this.#options = {
      detectClis,
      browserCache: playwrightCacheDir(),
      timeoutMs: INSTALL_TIMEOUT_MS,
      refreshPath: async () => {},
      ...options,
    };
  }

  /** Never fails, and changes nothing. */
  async detect(keys: ServiceKeys = {}): Promise<DependencyStatus[]> {
    const [clis, hasBrowser, dependencies] = await Promise.all([
      this.#options.detectClis(keys).catch(() => []),
      playwrightInstalled(this.#options.browserCache),
      this.#dependencies(),
    ]);
    return (Object.keys(dependencies) as DependencyId[]).map((id) => {
      const { label, command } = dependencies[id];
      const cli = clis.find(({ adapter }) => adapter === id);
      const isBrowser = id === 'playwright';
      return {
        id,
        label,
        installed: isBrowser ? hasBrowser : (cli?.installed ?? false),
        version: cli?.version ?? null,
        installCommand: command,
        required: !isBrowser,
      };
    });
  }

  /**
   * One after another: two global installs at once would change the same folder. So this also waits for what a page has
   * asked for that was loaded anew meanwhile. Never fails.
   */
  installMany(
    ids: readonly DependencyId[],
    emit: (progress: DependencyInstallProgress) => void,
    keys?: ServiceKeys,
  ): Promise<DependencyInstallResult[]> {
    const results = this.#last.then(() => this.#installNow(ids, emit, keys));
    this.#last = results.catch(() => {});
    return results;
  }

  async #installNow(
    ids: readonly DependencyId[],
    emit: (progress: DependencyInstallProgress) => void,
    keys?: ServiceKeys,
  ): Promise<DependencyInstallResult[]> {
    const present = new Set((await this.detect(keys)).filter(({ installed }) => installed).map(({ id }) => id));
    const results: DependencyInstallResult[] = [];
    for (const id of new Set(ids)) {
      if (present.has(id)) {
        emit({ id, status: 'skipped', line: null });
        results.push({ id, ok: true, message: 'already installed' });
      } else {
        results.push(await this.#installOne(id, (status, line) => emit({ id, status, line })));
      }
    }
    if (results.some(({ id, ok }) => ok && !present.has(id))) await this.#options.refreshPath().catch(() => {});
    return results;
  }

  async #installOne(
    id: DependencyId,
    emit: (status: DependencyInstallProgress['status'], line: string | null) => void,
  ): Promise<DependencyInstallResult> {
    const { command, steps } = (await this.#dependencies())[id];
    emit('pending', null);
    emit('installing', `$ ${command}`);
    let lastLine = '';
    const problem = await this.#runSteps(steps, (line) => {
      if (!AFTER_THE_REASON.test(line)) lastLine = line;
      emit('installing', line);
    }).then(
      (end) => end && problemOf(end, this.#options.timeoutMs, lastLine),
      (error: Error) => `failed: ${error.message}`,
    );
    const message = problem ? `${command} ${problem}` : 'installed';
    emit(problem ? 'error' : 'done', problem ? message : null);
    return { id, ok: !problem, message };
  }

  /** Answers how the first step that failed has ended. */
  async #runSteps(steps: Dependency['steps'], onLine: (line: string) => void): Promise<RunResult | null> {
    const endsAt = performance.now() + this.#options.timeoutMs;
    const folder = await createConfigDir('evu-install-');
    try {
      for (const [bin, ...args] of steps(folder)) {
        const report = (given: string) => {
          const line = stripVTControlCharacters(given).trimEnd();
          if (line) onLine(line);
        };
        const readers = { stdout: lineSplitter(report), stderr: lineSplitter(report) };
        const end = await run(bin, args, {
          timeoutMs: Math.max(0, endsAt - performance.now()),
          onOutput: (text, stream) => readers[stream](text),
        });
        readers.stdout('\n'); // the last line may have no end
        readers.stderr('\n');
        if (!end.ok) return end;
      }
      return null;
    } finally {
      await removeConfigDir(folder);
    }
  }
}

const problemOf = ({ ended, code, error }: RunResult, timeoutMs: number, lastLine: string): string => {
  if (error) return `failed: ${error.message}`;
  if (ended === 'timeout') return `timed out after ${Math.round(timeoutMs / 1000)}s`;
  return `exited with code ${code}${lastLine && ` — ${lastLine}`}`;
};

/** Where Playwright keeps its browsers. "0" stands for a folder in each project, which is not ours to look for. */
const playwrightCacheDir = (): string => {
  const chosen = process.env.PLAYWRIGHT_BROWSERS_PATH?.trim();
  if (chosen && chosen !== '0') return chosen;
  if (process.platform === 'darwin') return join(homedir(), 'Library/Caches/ms-playwright');
  if (process.platform !== 'win32') return join(homedir(), '.cache/ms-playwright');
  return join(process.env.LOCALAPPDATA || join(homedir(), 'AppData/Local'), 'ms-playwright');
};

/** An interrupted download leaves a folder without the mark. */
const playwrightInstalled = async (cache: string): Promise<boolean> => {
  const names = await readdir(cache).catch((): string[] => []);
  const builds = names.filter((name) => /^chromium(?:_headless_shell)?-/.test(name));
  const complete = await Promise.all(
    builds.map((name) =>
      stat(join(cache, name, 'INSTALLATION_COMPLETE')).then(
        (found) => found.isFile(),
        () => false,
      ),
    ),
  );
  return complete.includes(true);
};
