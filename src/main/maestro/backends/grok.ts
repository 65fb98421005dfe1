import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { modelForBackend } from '@halvek/adapters/maestro';
import { prepareGrokHome } from '../../cli/homes/grokHome.ts';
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
import { detectionOf, hasKey, probeVersion } from '../probe.ts';
import { findProgram } from '../../cli/cliProcess.ts';
import { textOf } from '../../common/jsonFields.ts';
import { createGrokRenderer } from '../render/grok.ts';
import { startOneShot } from './oneShot.ts';
import { GROK_PREAMBLE } from './preambles.ts';
import { releaseWhenDone } from './releaseWhenDone.ts';
import { systemPromptFor } from './systemPrompt.ts';

/** Offers the CLI's reading tools only. */
export const GROK_READ_ONLY_ARGS: readonly string[] =
  '--tools read_file,grep,list_dir --deny Bash --deny Edit --deny Write'.split(' ');

const userLogin = () => join(process.env['GROK_HOME'] || join(homedir(), '.grok'), 'auth.json');

export class GrokMaestro implements Maestro {
  readonly id = 'grok';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createGrokRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    return detectionOf({
      version: await probeVersion('grok'),
      isLoggedIn: () => existsSync(userLogin()) || hasKey(env, 'XAI_API_KEY'),
      absent: 'CLI `grok` not found on PATH.',
      loggedOut: 'Grok CLI is installed but not logged in: run `grok login` or set an xAI API key.',
    });
  }

  async configure(options: MaestroConfigureOptions): Promise<MaestroConfig> {
    const systemPrompt = systemPromptFor(options, this.id);
    const servers = runServers(options);
    const home = await prepareGrokHome({ servers, inheritUserConfig: false, label: 'maestro' });
    return {
      workspace: options.workspace,
      configDir: home.dir,
      mcpConfigPath: join(home.dir, 'config.toml'),
      systemPrompt,
      model: modelForBackend(options, this.id),
      env: { ...options.env, ...home.env },
    };
  }

  static commonArgs({ workspace, systemPrompt, model }: MaestroConfig): string[] {
    const args = ['--output-format', 'streaming-json', '--always-approve', '--cwd', workspace];
    args.push('--no-auto-update', '--no-subagents', ...GROK_READ_ONLY_ARGS);
    args.push('--rules', `${GROK_PREAMBLE}\n\n${systemPrompt}`);
    if (model) args.push('-m', model);
    return args;
  }

  async start(options: MaestroStartOptions, config: MaestroConfig): Promise<MaestroHandle> {
    const common = GrokMaestro.commonArgs(config);
    const run = startOneShot({
      label: 'Grok',
      command: await findProgram('grok'),
      cwd: config.workspace,
      env: {
        ...process.env,
        ...config.env,
        // Only our servers: not those that the user has configured for other CLIs.
        GROK_CLAUDE_MCPS_ENABLED: 'false',
        GROK_CURSOR_MCPS_ENABLED: 'false',
        NO_COLOR: '1',
      },
      args: ['-p', buildBrief(options), ...common],
      stdinText: null,
      sessionIdOf: ({ type, sessionId }) => (type === 'end' && textOf(sessionId)) || null,
      resumeArgs: (sessionId, text) => ['-p', text, '--resume', sessionId, ...common],
      onOutput: options.onOutput,
      keepAlive: options.keepAlive,
    });
    return releaseWhenDone(run, config.configDir);
  }
}
