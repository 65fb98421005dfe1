import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { modelForBackend } from '@halvek/adapters/maestro';
import { geminiTrustEnv } from '../../cli/geminiConfig.ts';
import { prepareGeminiHome } from '../../cli/homes/geminiHome.ts';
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
import { createGeminiRenderer } from '../render/gemini.ts';
import { startOneShot } from './oneShot.ts';
import { GEMINI_PREAMBLE } from './preambles.ts';
import { releaseWhenDone } from './releaseWhenDone.ts';
import { systemPromptFor } from './systemPrompt.ts';

/** The CLI's own tools that change files or run commands. */
export const GEMINI_EXCLUDED_TOOLS = ['write_file', 'replace', 'edit', 'run_shell_command'] as const;

const isLoggedIn = (env: Readonly<Record<string, string>>) =>
  ['oauth_creds.json', 'google_accounts.json'].some((file) => existsSync(join(homedir(), '.gemini', file))) ||
  hasKey(env, 'GEMINI_API_KEY') ||
  Boolean(process.env['GOOGLE_API_KEY']);

export class GeminiMaestro implements Maestro {
  readonly id = 'gemini';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createGeminiRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    return detectionOf({
      version: await probeVersion('gemini'),
      isLoggedIn: () => isLoggedIn(env),
      absent: 'CLI `gemini` not found on PATH.',
      loggedOut: 'Gemini CLI is installed but not logged in: run `gemini` once or set a Gemini API key.',
    });
  }

  async configure(options: MaestroConfigureOptions): Promise<MaestroConfig> {
    const systemPrompt = systemPromptFor(options, this.id);
    const home = await prepareGeminiHome({
      label: 'maestro',
      servers: runServers(options),
      trustServers: true,
      excludedTools: GEMINI_EXCLUDED_TOOLS,
      files: { 'system.md': `${GEMINI_PREAMBLE}\n\n${systemPrompt}\n` },
      env: { ...process.env, ...options.env },
    });
    return {
      workspace: options.workspace,
      configDir: home.dir,
      mcpConfigPath: join(home.dir, '.gemini', 'settings.json'),
      systemPrompt,
      model: modelForBackend(options, this.id),
      env: { ...options.env, ...home.env },
    };
  }

  async start(options: MaestroStartOptions, config: MaestroConfig): Promise<MaestroHandle> {
    const { workspace, configDir, model } = config;
    const common = ['--output-format', 'stream-json', '--approval-mode', 'yolo', ...(model ? ['-m', model] : [])];
    const run = startOneShot({
      label: 'Gemini',
      command: await findProgram('gemini'),
      cwd: workspace,
      env: {
        ...process.env,
        ...config.env,
        GEMINI_SYSTEM_MD: join(configDir, 'system.md'),
        ...(await geminiTrustEnv(workspace, process.env)),
        GEMINI_SANDBOX: 'false', // this approval mode would start a container
        NO_COLOR: '1',
      },
      args: ['-p', buildBrief(options), ...common],
      stdinText: null,
      sessionIdOf: ({ type, session_id: id }) => (type === 'init' && textOf(id)) || null,
      resumeArgs: (sessionId, text) => ['--resume', sessionId, '-p', text, ...common],
      onOutput: options.onOutput,
      keepAlive: options.keepAlive,
    });
    return releaseWhenDone(run, configDir);
  }
}
