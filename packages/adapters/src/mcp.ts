import { tomlKey, tomlString, tomlValue } from './toml.ts';

/** An MCP server that is started locally and spoken to over its standard input and output. */
export interface LocalMcpServer {
  command: string;
  args: string[];
  env: Record<string, string>;
}
export interface HttpMcpServer {
  url: string;
  headers?: Record<string, string>;
  /** The variable that holds the bearer token, for a CLI that gets its servers as arguments. */
  bearerTokenEnvVar?: string;
}
/** An MCP server before it is shaped for a CLI. */
export type McpServerSpec = LocalMcpServer | HttpMcpServer;

export const isHttpMcpServer = (spec: McpServerSpec): spec is HttpMcpServer =>
  'url' in spec && typeof spec.url === 'string';

/** Whether a server is the relay to the app's own tools: "evu", "evu-board" and the like. */
export const isOurRelay = (name: string): boolean => /^evu(?:-|$)/.test(name);

const headersOf = ({ headers }: HttpMcpServer) => (headers ? { headers: { ...headers } } : {});
const localOf = ({ command, args, env }: LocalMcpServer) => ({ command, args, env });

/** An entry of `mcpServers` in the configuration file of Claude Code. */
export const mcpServerForClaude = (spec: McpServerSpec) =>
  isHttpMcpServer(spec) ? { type: 'http', url: spec.url, ...headersOf(spec) } : localOf(spec);

/** An entry of `mcpServers` in the settings file of Gemini CLI. */
export const mcpServerForGemini = (spec: McpServerSpec, extra: Record<string, unknown> = {}) =>
  isHttpMcpServer(spec) ? { httpUrl: spec.url, ...headersOf(spec), ...extra } : { ...localOf(spec), ...extra };

/** An entry of `mcp` in the configuration file of our own agent CLI. */
export const mcpServerForEvuAgent = (spec: McpServerSpec) =>
  isHttpMcpServer(spec)
    ? { type: 'remote', url: spec.url, ...headersOf(spec) }
    : { type: 'local', command: [spec.command, ...spec.args], environment: spec.env };

/** An entry of `mcpServers` in the MCP file of a Cursor home. */
export const mcpServerForCursor = (spec: McpServerSpec) =>
  isHttpMcpServer(spec) ? { url: spec.url, ...headersOf(spec) } : localOf(spec);

/** Longer than the longest tool call of ours, which waits ten minutes for a pane. */
export const MCP_TOOL_TIMEOUT_SEC = 660;
export const MCP_STARTUP_TIMEOUT_SEC = 60;

const override = (server: string, key: string, value: string) => [
  '-c',
  `mcp_servers.${tomlKey(server)}.${key}=${value}`,
];

/**
 * Codex takes its servers as arguments. Every local user can read those in the process list, so a server given here
 * must hold no secret.
 */
export const mcpServerOverrides = (name: string, spec: McpServerSpec): string[] => {
  if (!isHttpMcpServer(spec)) {
    return [
      ...override(name, 'command', tomlString(spec.command)),
      ...override(name, 'args', tomlValue(spec.args, ' ')),
      ...override(name, 'env', tomlValue(spec.env, ' ')),
    ];
  }
  const headers = spec.headers ?? {};
  return [
    ...override(name, 'url', tomlString(spec.url)),
    ...(Object.keys(headers).length ? override(name, 'http_headers', tomlValue(headers, ' ')) : []),
    ...(spec.bearerTokenEnvVar ? override(name, 'bearer_token_env_var', tomlString(spec.bearerTokenEnvVar)) : []),
  ];
};

export const mcpTimeoutOverrides = (name: string): string[] => [
  ...override(name, 'tool_timeout_sec', String(MCP_TOOL_TIMEOUT_SEC)),
  ...override(name, 'startup_timeout_sec', String(MCP_STARTUP_TIMEOUT_SEC)),
];

/** Codex does not wait for a server that is slow to start, and its first calls then find no tool. */
export const mcpRequiredOverride = (name: string): string[] => override(name, 'required', 'true');
