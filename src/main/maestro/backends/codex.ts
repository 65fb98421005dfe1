import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { modelForBackend } from '@halvek/adapters/maestro';
import { type LocalMcpServer, mcpRequiredOverride, mcpServerOverrides, type McpServerSpec } from '@halvek/adapters/mcp';
import { tomlArray, tomlKey, tomlString, tomlTable } from '@halvek/adapters/toml';
import { codexExecKeyEnv } from '../../cli/codexKey.ts';
import { codexServers } from '../../cli/codexServers.ts';
import { createConfigDir, jsonText } from '../../cli/homes/configDir.ts';
import { codexHome } from '../../cli/sessionFiles.ts';
import { CodexUsageWatcher } from '../../panes/codexWatcher.ts';
import { buildBrief } from '../brief/brief.ts';
import {
  type Maestro,
  type MaestroConfig,
  type MaestroConfigureOptions,
  type MaestroDetection,
  type MaestroHandle,
  type MaestroStartOptions,
  type MaestroUsage,
  NO_CAPABILITIES,
} from '../contract.ts';
import { readMcp, runServers } from '../mcpFile.ts';
import { detectionOf, hasKey, probeVersion } from '../probe.ts';
import { findProgram } from '../../cli/cliProcess.ts';
import { textOf } from '../../common/jsonFields.ts';
import { createCodexRenderer } from '../render/codex.ts';
import { MCP_WRITE_POLICY } from './codexPolicy.ts';
import { startOneShot, type UsageTap } from './oneShot.ts';
import { releaseWhenDone } from './releaseWhenDone.ts';
import { systemPromptFor } from './systemPrompt.ts';

/** Longer than our longest tool call, which waits for panes. */
export const CODEX_EVU_TOOL_TIMEOUT_SEC = 900;
export const CODEX_EVU_STARTUP_TIMEOUT_SEC = 60;
export const CODEX_MAESTRO_DEFAULT_EFFORT = 'high';
/** Calls to MCP servers are put up for approval, and nothing else. */
export const CODEX_MAESTRO_APPROVAL_POLICY =
  'approval_policy={granular={sandbox_approval=false,rules=false,skill_approval=false,request_permissions=false,' +
  'mcp_elicitations=true}}';

const RESUME_ARGS = ['--json', '--skip-git-repo-check', '-c', 'sandbox_mode="read-only"'];

export class CodexMaestro implements Maestro {
  readonly id = 'codex';
  readonly capabilities = () => NO_CAPABILITIES;
  readonly createRenderer = createCodexRenderer;

  async detect(env: Readonly<Record<string, string>> = {}): Promise<MaestroDetection> {
    const login = join(codexHome(), 'auth.json');
    return detectionOf({
      version: await probeVersion('codex'),
      isLoggedIn: () => existsSync(login) || hasKey(env, 'OPENAI_API_KEY'),
      absent: 'CLI `codex` not found on PATH.',
      loggedOut: 'Codex CLI is installed but not logged in: run `codex login` or set an OpenAI API key.',
    });
  }

  async configure(options: MaestroConfigureOptions): Promise<MaestroConfig> {
    const configDir = await createConfigDir('evu-maestro-codex-', {
      'mcp.json': jsonText({ mcpServers: runServers(options) }),
    });
    return {
      workspace: options.workspace,
      configDir,
      mcpConfigPath: join(configDir, 'mcp.json'),
      systemPrompt: systemPromptFor(options, this.id),
      model: modelForBackend(options, this.id),
      effort: options.effort,
      env: options.env,
    };
  }

  /** Everything that Codex must know, as arguments: the user's own configuration stays untouched. */
  static configArgs(
    { systemPrompt, effort }: Pick<MaestroConfig, 'systemPrompt' | 'effort'>,
    relay: LocalMcpServer,
    extra: Readonly<Record<string, McpServerSpec>>,
  ): string[] {
    const overrides = [
      CODEX_MAESTRO_APPROVAL_POLICY,
      'approvals_reviewer="auto_review"',
      `auto_review.policy=${tomlString(MCP_WRITE_POLICY)}`,
      'project_doc_max_bytes=0', // the reviewer could take AGENTS.md for the user's own words
      `model_reasoning_effort=${tomlString(effort ?? CODEX_MAESTRO_DEFAULT_EFFORT)}`,
      `developer_instructions=${tomlString(systemPrompt)}`,
      `mcp_servers.evu.command=${tomlString(relay.command)}`,
      `mcp_servers.evu.args=${tomlArray(relay.args)}`,
      `mcp_servers.evu.env=${tomlTable(relay.env)}`,
      'mcp_servers.evu.default_tools_approval_mode="approve"',
      `mcp_servers.evu.tool_timeout_sec=${CODEX_EVU_TOOL_TIMEOUT_SEC}`,
      `mcp_servers.evu.startup_timeout_sec=${CODEX_EVU_STARTUP_TIMEOUT_SEC}`,
    ];
    return [
      ...overrides.flatMap((override) => ['-c', override]),
      ...mcpRequiredOverride('evu'),
      ...Object.entries(extra).flatMap(([name, spec]) => [
        ...mcpServerOverrides(name, spec),
        '-c',
        `mcp_servers.${tomlKey(name)}.default_tools_approval_mode="approve"`,
      ]),
    ];
  }

  async start(options: MaestroStartOptions, config: MaestroConfig): Promise<MaestroHandle> {
    const { workspace, configDir, mcpConfigPath, model } = config;
    const { evu, extra } = await readMcp(mcpConfigPath);
    const integrations = await codexServers(extra, configDir);
    const shared = [...(model ? ['-m', model] : []), ...CodexMaestro.configArgs(config, evu, integrations.servers)];
    const env: NodeJS.ProcessEnv = { ...process.env, ...config.env, ...integrations.env, NO_COLOR: '1' };
    const run = startOneShot({
      label: 'Codex',
      command: await findProgram('codex'),
      cwd: workspace,
      env: { ...env, ...(await codexExecKeyEnv(env)) },
      args: ['exec', '--json', '--skip-git-repo-check', '--sandbox', 'read-only', '-C', workspace, ...shared],
      stdinText: buildBrief(options),
      sessionIdOf: (event) => (event['type'] === 'thread.started' && textOf(event['thread_id'])) || null,
      // A resumed session takes no sandbox argument and no folder.
      resumeArgs: (threadId, text) => ['exec', 'resume', threadId, ...RESUME_ARGS, ...shared, text],
      onOutput: options.onOutput,
      keepAlive: options.keepAlive,
      usageTap: codexUsageTap,
    });
    return releaseWhenDone(run, configDir);
  }
}

/** Tells of each request of one process. The log of a resumed session still holds those of earlier turns. */
const codexUsageTap = (threadId: string, sinceMs: number, emit: (usage: MaestroUsage | null) => void): UsageTap => {
  const watcher = new CodexUsageWatcher('maestro', '', '', () => {}, {
    sessionId: threadId,
    onBound: () => emit(null),
    onRequest: ({ inputTokens, outputTokens, cacheRead, cacheWrite }, atMs) => {
      if (atMs >= sinceMs) emit({ input: inputTokens, output: outputTokens, cacheRead, cacheWrite });
    },
  });
  watcher.start();
  return watcher;
};
