import { stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { AgentCommand } from '@halvek/adapters/adapter';
import { adapterFor } from '@halvek/adapters/adapters';
import { terminalTraits } from '@halvek/adapters/specs';
import { VendorAdapterId } from '@halvek/shared/domain/adapter';
import { isPersonsOwn, type Pane, type PaneMetrics, START_SIZE } from '@halvek/shared/domain/pane';
import type { EvuAgentHarness } from '../cli/evuAgent.ts';
import type { EvuGatewayCredentials } from '../cli/evuGateway.ts';
import { createConfigDir } from '../cli/homes/configDir.ts';
import { removeConfigDir } from '../cli/homes/privateHome.ts';
import type { PaneMcpConfig } from '../cli/paneMcp.ts';
import { commandFor, resolveOnPath } from '../common/program.ts';
import { modelToResume, paneUsageResumes } from '../cli/sessionFiles.ts';
import { CLI_SUPPORT, preTrust } from './cliSupport.ts';
import type { PaneService, PaneSink, RunningPane } from './contract.ts';
import { buildEnv } from './launch.ts';
import { Terminal } from './pty.ts';
import { Screen } from './screen.ts';
import { DEFAULT_SCROLLBACK_CAP_BYTES } from './scrollback.ts';
import { TerminalSession, TIMINGS } from './terminalSession.ts';
import { say } from './texts.ts';

export interface TerminalHooks {
  /** Told the CLI's own session id, with which the pane goes on after a restart, and what a resumed session had spent. */
  onSession?: (paneId: string, sessionId: string, spent?: PaneMetrics) => void;
  mcpConfig?: (pane: Pane) => Promise<PaneMcpConfig | string | undefined> | PaneMcpConfig | string | undefined;
  extraEnv?: (pane: Pane) => Promise<Record<string, string>> | Record<string, string>;
  evuHarness?: () => Promise<EvuAgentHarness>;
  evuCredentials?: (pane: Pane) => Promise<EvuGatewayCredentials | null> | EvuGatewayCredentials | null;
  /** The folders in which the app keeps the files that agents are given. */
  fileStores?: readonly string[];
  scrollbackCap?: number;
  timings?: Partial<typeof TIMINGS>;
}

const RED = '\x1b[38;5;203m';
const RESET = '\x1b[0m';

/** Why a pane's program did not start: shown in the pane, which stays. */
class LaunchFailure extends Error {}

/** Runs agent CLIs and shells, each in a pseudo-terminal of its own. */
export class PtyPaneService implements PaneService {
  readonly #sink: PaneSink;
  readonly #hooks: TerminalHooks;

  constructor(sink: PaneSink, hooks: TerminalHooks = {}) {
    this.#sink = sink;
    this.#hooks = hooks;
  }

  async create(pane: Pane): Promise<RunningPane> {
    if (!(await isFolder(pane.cwd))) {
      throw new Error(
        `cwd "${pane.cwd}" does not exist. Use an absolute path or one relative to the workspace root, or omit cwd to use the workspace root.`,
      );
    }
    // Without it the CLI asks first, and the pane needs an answer: annoying, but no reason not to start.
    await preTrust(pane.adapter, pane.cwd).catch(() => {});

    const config = await this.#mcpConfig(pane);
    const evuFiles: { authFilePath?: string; evuEventsPath?: string } = {};
    const release = async () => {
      if (evuFiles.authFilePath) await removeConfigDir(dirname(evuFiles.authFilePath));
      await config.release?.().catch(() => {}); // it keeps what it could not write back, and says so itself
    };
    try {
      return await this.#launch(pane, config, evuFiles, release);
    } catch (error) {
      await release();
      if (!(error instanceof LaunchFailure)) throw error;
      return this.showFailure(pane, error);
    }
  }

  showFailure({ id: paneId }: Pane, { message }: Error): RunningPane {
    this.#sink({ type: 'error', paneId, message });
    this.#sink({ type: 'status', paneId, status: 'error' });
    return { scrollback: `${RED}✗ ${message}${RESET}\r\n` }; // for a terminal that the window makes only later
  }

  async #mcpConfig(pane: Pane): Promise<PaneMcpConfig> {
    const config = await attempt(() => this.#hooks.mcpConfig?.(pane));
    return typeof config === 'string' ? { mcpConfigPath: config } : (config ?? {});
  }

  async #launch(
    pane: Pane,
    config: PaneMcpConfig,
    evuFiles: { authFilePath?: string; evuEventsPath?: string },
    release: () => Promise<void>,
  ): Promise<TerminalSession> {
    const resumes = paneUsageResumes(pane);
    const extraEnv = await attempt(() => this.#hooks.extraEnv?.(pane));
    const binPath = pane.adapter === 'evu' ? await this.#prepareEvuAgent(pane, evuFiles) : undefined;

    const adapter = adapterFor(pane.adapter);
    const sessionId = pane.sessionId ?? undefined;
    const command = adapter.buildCommand({
      model: resumes ? await modelToResume(pane) : pane.model,
      effort: pane.effort,
      cwd: pane.cwd,
      ...config,
      bypassPermissions: pane.bypassPermissions,
      resumeSessionId: resumes ? sessionId : undefined,
      sessionId,
      binPath,
      ...evuFiles,
    });
    const env = buildEnv(command.env, command.unsetEnv, extraEnv);
    const support = CLI_SUPPORT[pane.adapter] ?? {};
    command.args.push(...((await support.extraArgs?.(env)) ?? []));
    Object.assign(env, await support.extraEnv?.(pane.cwd, env));
    const screen = terminalTraits(pane.adapter).isPlain ? undefined : new Screen(START_SIZE);

    let session: TerminalSession; // the terminal's events come later than this function's end
    let terminal: Terminal;
    try {
      terminal = new Terminal({
        ...(await findProgram(command, pane, env.PATH)),
        cwd: pane.cwd,
        env,
        onData: (chunk) => session.onData(chunk),
        onExit: (code) => session.onExit(code),
      });
    } catch (error) {
      throw new LaunchFailure(say('notLaunched', { program: command.bin, reason: (error as Error).message }), {
        cause: error,
      });
    }
    session = new TerminalSession({
      paneId: pane.id,
      adapter,
      terminal,
      screen,
      sink: this.#sink,
      scrollbackCap: this.#hooks.scrollbackCap ?? DEFAULT_SCROLLBACK_CAP_BYTES,
      timings: { ...TIMINGS, ...this.#hooks.timings },
      isPersons: isPersonsOwn(pane),
      handOver:
        support.handOver && ((prompt) => support.handOver!(prompt, this.#hooks.fileStores ?? [], pane.cwd, env)),
      hasPrivateHome: config.privateDir !== undefined,
      release,
    });
    try {
      const watcher = support.watch?.({
        pane,
        sink: session.onWatched,
        pid: terminal.pid,
        env,
        screenText: () => session.screenText,
        resumes,
        onSessionId: (found, spent) => this.#hooks.onSession?.(pane.id, found, spent),
        eventsPath: evuFiles.evuEventsPath,
      });
      session.start(watcher);
    } catch (error) {
      await session.close(); // nobody else knows of its program
      throw error;
    }
    return session;
  }

  /** Finds our own agent CLI and writes the two files that it is given; answers its path. */
  async #prepareEvuAgent(pane: Pane, files: { authFilePath?: string; evuEventsPath?: string }): Promise<string> {
    const harness = await attempt(() => this.#hooks.evuHarness?.());
    if (!harness?.installed || !harness.binPath) {
      throw new LaunchFailure('Evu Agent binary not found. Reinstall the app.');
    }
    if (!harness.versionOk) {
      throw new LaunchFailure(
        `CLI_UPDATE_REQUIRED: Evu Agent binary is out of date (found ${harness.version ?? 'unknown'}). Update the app to use this adapter.`,
      );
    }
    const credentials = await attempt(() => this.#hooks.evuCredentials?.(pane));
    if (!credentials) throw new LaunchFailure('No Evu Agent credential available. Add your agent key in Settings.');

    const { agentKey, deviceId, gatewayUrl } = credentials;
    const folder = await createConfigDir('evu-pane-');
    const ownerOnly = { flag: 'wx', mode: 0o600 };
    files.authFilePath = join(folder, 'auth.json');
    files.evuEventsPath = join(folder, 'events.jsonl');
    await writeFile(files.authFilePath, JSON.stringify({ agentKey, deviceId, gatewayUrl }), ownerOnly);
    await writeFile(files.evuEventsPath, '', ownerOnly);
    return harness.binPath;
  }
}

/** What a hook answers; nothing when it fails, since no pane should stay shut for it. */
const attempt = async <T>(ask: () => Promise<T> | T): Promise<T | undefined> => {
  try {
    return await ask();
  } catch (error) {
    console.warn('[panes] a launch hook failed:', error);
    return undefined;
  }
};

const isFolder = (path: string) =>
  stat(path).then(
    (found) => found.isDirectory(),
    () => false,
  );

/** The terminal itself would not complain: a missing program ends at once, with a line on the screen. */
const findProgram = async ({ bin, args }: AgentCommand, { adapter, cwd }: Pane, path: string | undefined) => {
  const command = await commandFor(bin, args);
  if (process.platform === 'win32') return command;
  const file = await resolveOnPath(bin, path, cwd);
  if (!file) throw new Error(say(VendorAdapterId.safeParse(adapter).success ? 'notInstalled' : 'notOnPath'));
  return { ...command, file };
};
