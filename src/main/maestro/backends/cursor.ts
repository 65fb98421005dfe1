import { lstatSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { modelForBackend } from '@halvek/adapters/maestro';
import { jsonText, writePrivateFile } from '../../cli/homes/configDir.ts';
import { prepareCursorHome } from '../../cli/homes/cursorHome.ts';
import { buildBrief } from '../brief/brief.ts';
import {
  type Maestro,
  type MaestroConfig,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  NO_CAPABILITIES,
} from '../contract.ts';
import { runServers } from '../mcpFile.ts';
import { detectionOf, hasKey, probeOk, probeVersion } from '../probe.ts';
import { findProgram } from '../../cli/cliProcess.ts';
import { createCursorRenderer } from '../render/cursor.ts';
import { textOf } from '../../common/jsonFields.ts';
import { startOneShot } from './oneShot.ts';
import { CURSOR_PREAMBLE } from './preambles.ts';
import { releaseWhenDone } from './releaseWhenDone.ts';
import { systemPromptFor } from './systemPrompt.ts';

export const CURSOR_BINARIES = ['cursor-agent', 'agent'] as const;
const STATUS_PROBE_MS = 8000;

/** Refuses every change of a file and every command. */
export const CURSOR_CLI_CONFIG = {
  version: 1,
  editor: { vimMode: false },
  permissions: { allow: [] as string[], deny: ['Write(**)', 'Shell(*)'] },
};

export const resolveCursorBinary = async (): Promise<{ command: string; version: string } | null> => {
  for (const command of CURSOR_BINARIES) {
    const version = await probeVersion(command);
    if (version !== null) return { command, version };
  }
  return null;
};

/** Where the CLI may keep its login. */
export const cursorAuthCandidates = (): string[] => {
  const { CURSOR_CONFIG_DIR: own, XDG_CONFIG_HOME: config } = process.env;
  const folders = [
    ...(own ? [own] : []),
    ...(config ? [join(config, 'cursor')] : []),
    join(homedir(), '.config/cursor'),
    join(homedir(), '.cursor'),
  ];
  return folders.map((folder) => join(folder, 'auth.json'));
};

const exists = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;

export class CursorMaestro implements Maestro {
  readonly id = 'cursor';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createCursorRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    const found = await resolveCursorBinary();
    return detectionOf({
      version: found && found.version,
      isLoggedIn: () =>
        hasKey(env, 'CURSOR_API_KEY') ||
        cursorAuthCandidates().some(exists) ||
        probeOk(found!.command, ['status'], STATUS_PROBE_MS),
      absent: 'CLI `cursor-agent` (or `agent`) not found on PATH.',
      loggedOut: 'Cursor CLI is installed but not logged in: run `cursor-agent login` or set a Cursor API key.',
    });
  }

  async configure(options: MaestroConfigureOptions): Promise<MaestroConfig> {
    const servers = runServers(options);
    const home = await prepareCursorHome({ servers, inheritUserConfig: false, label: 'maestro' });
    const cliConfigDir = join(home.dir, 'config');
    try {
      await mkdir(cliConfigDir, { mode: 0o700 });
      await writePrivateFile(join(cliConfigDir, 'cli-config.json'), jsonText(CURSOR_CLI_CONFIG));
    } catch (error) {
      await home.cleanup();
      throw error;
    }
    return {
      workspace: options.workspace,
      configDir: home.dir,
      mcpConfigPath: join(home.dir, 'home/.cursor/mcp.json'),
      systemPrompt: systemPromptFor(options, this.id),
      model: modelForBackend(options, this.id),
      env: { ...options.env, ...home.env, CURSOR_CONFIG_DIR: cliConfigDir },
      command: (await resolveCursorBinary())?.command ?? CURSOR_BINARIES[0],
    };
  }

  static commonArgs({ workspace, model }: Pick<MaestroConfig, 'workspace' | 'model'>): string[] {
    const args = ['--print', '--output-format', 'stream-json', '--force', '--trust', '--workspace', workspace];
    return model ? [...args, '--model', model] : args;
  }

  async start(options: MaestroStartOptions, config: MaestroConfig): Promise<MaestroHandle> {
    const common = CursorMaestro.commonArgs(config);
    // The CLI takes no system prompt of its own.
    const prompt = [CURSOR_PREAMBLE, config.systemPrompt, '---', buildBrief(options)].join('\n\n');
    const run = startOneShot({
      label: 'Cursor',
      command: await findProgram(config.command ?? CURSOR_BINARIES[0]),
      cwd: config.workspace,
      env: { ...process.env, ...config.env, NO_COLOR: '1' },
      args: [...common, prompt],
      stdinText: null,
      sessionIdOf: ({ type, subtype, session_id: id }) =>
        (type === 'system' && subtype === 'init' && textOf(id)) || null,
      resumeArgs: (sessionId, text) => [...common, '--resume', sessionId, text],
      onOutput: options.onOutput,
      keepAlive: options.keepAlive,
    });
    return releaseWhenDone(run, config.configDir);
  }
}
