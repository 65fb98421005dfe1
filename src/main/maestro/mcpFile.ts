/** The MCP servers of a run, and the file that lists them. */
import { readFile } from 'node:fs/promises';
import type { HttpMcpServer, LocalMcpServer, McpServerSpec } from '@halvek/adapters/mcp';
import type { MaestroConfigureOptions } from './contract.ts';

/** The relay to our own tools. */
export const relayServer = (options: Pick<MaestroConfigureOptions, 'mcpServerCmd' | 'mcpServerEnv'>) => {
  const [command = '', ...args] = options.mcpServerCmd;
  return { command, args, env: options.mcpServerEnv };
};

/** Our own server, and after it those of the mission's integrations. */
export const runServers = (options: MaestroConfigureOptions): Record<string, McpServerSpec> => ({
  evu: relayServer(options),
  ...options.extraMcpServers,
});

type Entry = Partial<LocalMcpServer & HttpMcpServer>;

const localOf = ({ command = '', args = [], env = {} }: Entry): LocalMcpServer => ({ command, args, env });
const specOf = (entry: Entry): McpServerSpec =>
  typeof entry.url === 'string' ? { url: entry.url, ...(entry.headers && { headers: entry.headers }) } : localOf(entry);

/** Reads a file with `mcpServers` back. */
export const readMcp = async (path: string): Promise<{ evu: LocalMcpServer; extra: Record<string, McpServerSpec> }> => {
  const { mcpServers = {} } = JSON.parse(await readFile(path, 'utf8')) as { mcpServers?: Record<string, Entry | null> };
  const { evu, ...others } = mcpServers;
  const extra = Object.entries(others).flatMap(([name, entry]) => (entry ? [[name, specOf(entry)] as const] : []));
  return { evu: localOf(evu ?? {}), extra: Object.fromEntries(extra) };
};
