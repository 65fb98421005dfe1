import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { vendorKeysUnset } from '@halvek/adapters/evuAgent';
import { extraMcpServers, modelForBackend } from '@halvek/adapters/maestro';
import { mcpServerForEvuAgent } from '@halvek/adapters/mcp';
import { createConfigDir, jsonText } from '../../cli/homes/configDir.ts';
import {
  type Maestro,
  type MaestroConfig,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  NO_CAPABILITIES,
} from '../contract.ts';
import { relayServer } from '../mcpFile.ts';
import { detectionOf, probeVersion } from '../probe.ts';
import { findProgram } from '../../cli/cliProcess.ts';
import { createClaudeRenderer } from '../render/claude.ts';
import { releaseWhenDone } from './releaseWhenDone.ts';
import { MAESTRO_PROMPT_FILE, promptPath, startStreamCli } from './streamJson.ts';
import { systemPromptFor } from './systemPrompt.ts';

export const EVU_ALIASES = ['evu-max', 'evu-core'] as const;
export const MAESTRO_DEFAULT_ALIAS = 'evu-max';

/** Our own agent CLI knows only its two names for models. */
export const resolveAlias = (model: string | null): string =>
  EVU_ALIASES.find((alias) => alias === model) ?? MAESTRO_DEFAULT_ALIAS;

export class EvuAgentMaestro implements Maestro {
  readonly id = 'evu-agent';
  readonly capabilities = () => ({ ...NO_CAPABILITIES, gateway: true });
  readonly createRenderer = createClaudeRenderer;
  readonly bin = process.env['EVU_AGENT_BIN'] || 'evu-agent';

  hasCredential(env: Readonly<Record<string, string>> = {}): boolean {
    const files = [env['EVU_AGENT_AUTH'], process.env['EVU_AGENT_AUTH'], join(homedir(), '.evu-agent/auth.json')];
    return files.some((file) => file && existsSync(file));
  }

  async detect(env?: Readonly<Record<string, string>>): Promise<MaestroDetection> {
    return detectionOf({
      version: await probeVersion(this.bin),
      isLoggedIn: () => this.hasCredential(env),
      absent: 'Evu Agent binary not found.',
      loggedOut: 'Evu Agent has no credential on this machine: sign in to it first.',
    });
  }

  async configure(options: MaestroConfigureOptions): Promise<MaestroConfig> {
    const systemPrompt = systemPromptFor({ ...options, defaultAdapter: null });
    const mcp = {
      evu: mcpServerForEvuAgent(relayServer(options)),
      ...extraMcpServers(options, mcpServerForEvuAgent),
    };
    const configDir = await createConfigDir('evu-maestro-agent-', {
      'mcp.json': jsonText({ mcp }),
      [MAESTRO_PROMPT_FILE]: systemPrompt,
    });
    return {
      workspace: options.workspace,
      configDir,
      mcpConfigPath: join(configDir, 'mcp.json'),
      systemPrompt,
      model: resolveAlias(modelForBackend(options, this.id)),
      env: options.env,
    };
  }

  async start(options: MaestroStartOptions, config: MaestroConfig): Promise<MaestroHandle> {
    const { workspace, configDir, mcpConfigPath, model } = config;
    const args = ['--headless', '--input-format', 'stream-json', '--output-format', 'stream-json'];
    args.push('--mcp-config', mcpConfigPath, '--append-system-prompt', promptPath(configDir));
    args.push('--disallow-tools', 'write,edit,bash', '--evu-events', join(configDir, 'events.ndjson'));
    args.push('--session-id', options.missionId, '--model', resolveAlias(model));
    const env = { ...process.env, ...config.env, ...vendorKeysUnset() };
    const program = await findProgram(this.bin);
    return releaseWhenDone(startStreamCli({ program, args, cwd: workspace, env }, options), configDir);
  }
}
