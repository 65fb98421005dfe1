import { join } from 'node:path';
import { extraMcpServers, modelForBackend } from '@halvek/adapters/maestro';
import { mcpServerForClaude } from '@halvek/adapters/mcp';
import { createConfigDir, jsonText } from '../../cli/homes/configDir.ts';
import { run } from '../../cli/run.ts';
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
import { VERSION_PROBE_MS } from '../probe.ts';
import { findProgram } from '../../cli/cliProcess.ts';
import { createClaudeRenderer } from '../render/claude.ts';
import { say } from '../texts.ts';
import { releaseWhenDone } from './releaseWhenDone.ts';
import { MAESTRO_PROMPT_FILE, promptPath, startStreamCli } from './streamJson.ts';
import { systemPromptFor } from './systemPrompt.ts';

/** Longer than our longest tool call, which waits for panes. */
export const CLAUDE_MAESTRO_MCP_TOOL_TIMEOUT_MS = 900_000;

/** It plans and delegates; only the panes' agents change the project. `EnterWorktree` makes a branch and a folder in it. */
const DENIED_TOOLS = 'Write,Edit,NotebookEdit,Bash,EnterWorktree';

export class ClaudeCodeMaestro implements Maestro {
  readonly id = 'claude-code';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createClaudeRenderer;

  async detect(): Promise<MaestroDetection> {
    const { ended, ok, code, stdout } = await run('claude', ['--version'], { timeoutMs: VERSION_PROBE_MS });
    if (ok) return { installed: true, version: stdout.trim(), ready: true };
    const reason = ended === 'notStarted' ? say('claudeNotFound') : say('claudeFailed', { code });
    return { installed: false, ready: false, reason };
  }

  async configure(options: MaestroConfigureOptions): Promise<MaestroConfig> {
    const mcpServers = { evu: relayServer(options), ...extraMcpServers(options, mcpServerForClaude) };
    const systemPrompt = systemPromptFor(options);
    const configDir = await createConfigDir('evu-maestro-', {
      'mcp.json': jsonText({ mcpServers }),
      [MAESTRO_PROMPT_FILE]: systemPrompt,
    });
    return {
      workspace: options.workspace,
      configDir,
      mcpConfigPath: join(configDir, 'mcp.json'),
      systemPrompt,
      model: modelForBackend(options, this.id),
      env: options.env,
    };
  }

  async start(options: MaestroStartOptions, config: MaestroConfig): Promise<MaestroHandle> {
    const { workspace, configDir, mcpConfigPath, model } = config;
    const env: NodeJS.ProcessEnv = {
      ...process.env,
      ...config.env,
      // The session's transcript is kept, also when Claude Code itself has started us.
      CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1',
      CLAUDE_CODE_CHILD_SESSION: undefined,
    };
    env['MCP_TOOL_TIMEOUT'] ??= String(CLAUDE_MAESTRO_MCP_TOOL_TIMEOUT_MS);
    const args = ['-p', '--input-format', 'stream-json', '--mcp-config', mcpConfigPath];
    args.push('--append-system-prompt-file', promptPath(configDir));
    args.push('--disallowedTools', DENIED_TOOLS, '--permission-mode', 'bypassPermissions');
    args.push('--output-format', 'stream-json', '--verbose');
    if (model) args.push('--model', model);
    const program = await findProgram('claude');
    return releaseWhenDone(startStreamCli({ program, args, cwd: workspace, env }, options), configDir);
  }
}
