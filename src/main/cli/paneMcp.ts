/** Gives the agent CLI of a pane or bot its MCP servers, in the form that this CLI reads. */
import { join } from 'node:path';
import type { AgentCommandOptions } from '@halvek/adapters/adapter';
import { type McpServerSpec, mcpServerForClaude, mcpServerForEvuAgent } from '@halvek/adapters/mcp';
import { terminalTraits } from '@halvek/adapters/specs';
import type { AdapterId } from '@halvek/shared/domain/adapter';
import type { FigmaSource, SupabaseConnection, VercelConnection } from '@halvek/shared/domain/integrations';
import type { Pane } from '@halvek/shared/domain/pane';
import { codexServers } from './codexServers.ts';
import { hasOnlyGeminiKey } from './geminiConfig.ts';
import { createConfigDir, jsonText } from './homes/configDir.ts';
import { prepareCursorHome } from './homes/cursorHome.ts';
import { prepareGeminiHome } from './homes/geminiHome.ts';
import { prepareGrokHome } from './homes/grokHome.ts';
import { type PrivateHome, releaseConfigDir, removeConfigDir } from './homes/privateHome.ts';
import { resolveFigmaMcp, resolveSupabaseMcp, resolveVercelMcp } from './integrationServers.ts';

/** How a pane's program gets its MCP servers. */
export interface PaneMcpConfig extends Pick<
  AgentCommandOptions,
  'mcpConfigPath' | 'mcpServers' | 'mcpEnv' | 'mcpAllowServers'
> {
  /** A home folder made for this run. */
  privateDir?: string;
  /** Writes a private home back and deletes what was made; can be called again. */
  release?: () => Promise<void>;
}

type Servers = Record<string, McpServerSpec>;

interface PaneMcpSources {
  /** The relay to our own tools; absent while nothing serves them. */
  board?: McpServerSpec;
  figma?: readonly FigmaSource[];
  supabase?: readonly SupabaseConnection[];
  vercel?: readonly VercelConnection[];
  env?: NodeJS.ProcessEnv;
}

/** Only the agents of a mission get servers. */
export const paneMcpServers = (
  { adapter, missionId }: Pick<Pane, 'adapter' | 'missionId'>,
  { board, figma = [], supabase = [], vercel = [], env }: PaneMcpSources,
): Servers => {
  if (missionId === null || terminalTraits(adapter).isPlain) return {};
  return {
    ...(board && { 'evu-board': board }),
    ...resolveFigmaMcp(figma, env).servers,
    ...resolveSupabaseMcp(supabase, env).servers,
    ...resolveVercelMcp(vercel, env).servers,
  };
};

export const botMcpServers = ({ bots, extra = {} }: { bots?: McpServerSpec; extra?: Servers }): Servers => ({
  ...extra,
  ...(bots && { 'evu-bots': bots }),
});

/** Lets the agents of a mission ask Figma directly. With several tokens, none would be the right one. */
export const figmaPaneEnv = (sources: readonly FigmaSource[]): Record<string, string> => {
  const [source] = sources;
  const isClear = sources.length === 1 && source!.mode === 'token' && source!.personalAccessToken !== '';
  return isClear ? { FIGMA_API_KEY: source!.personalAccessToken } : {};
};

/**
 * undefined when the CLI needs nothing. All that is written holds tokens, so only the user can read it, and `release`
 * deletes it once the CLI has ended. `env` is what the CLI will be started with.
 */
export const materializePaneMcp = async (
  adapter: AdapterId,
  servers: Servers,
  env: NodeJS.ProcessEnv = process.env,
): Promise<PaneMcpConfig | undefined> => {
  if (!Object.keys(servers).length && !(adapter === 'gemini' && (await hasOnlyGeminiKey(env)))) return undefined;
  const shaped = <T>(shape: (spec: McpServerSpec) => T) =>
    Object.fromEntries(Object.entries(servers).map(([name, spec]) => [name, shape(spec)]));

  switch (adapter) {
    case 'codex':
      return codexConfig(servers);
    case 'grok': {
      const home = await prepareGrokHome({ servers, inheritUserConfig: true, label: 'pane' });
      return { ...homeConfig(home), mcpAllowServers: Object.keys(servers) };
    }
    case 'cursor':
      return homeConfig(await prepareCursorHome({ servers, inheritUserConfig: true, label: 'pane' }));
    case 'gemini':
      return homeConfig(await prepareGeminiHome({ servers, env, label: 'pane' }));
    default: {
      const content =
        adapter === 'evu' ? { mcp: shaped(mcpServerForEvuAgent) } : { mcpServers: shaped(mcpServerForClaude) };
      const { path, release } = await configFile('mcp.json', content);
      return { mcpConfigPath: path, release };
    }
  }
};

const homeConfig = ({ dir, env }: PrivateHome) => ({
  mcpEnv: env,
  privateDir: dir,
  release: () => releaseConfigDir(dir),
});

const FOLDER_PREFIX = 'evu-pane-mcp-';

const configFile = async (name: string, content: object) => {
  const folder = await createConfigDir(FOLDER_PREFIX, { [name]: jsonText(content) });
  return { path: join(folder, name), release: () => removeConfigDir(folder) };
};

/** Codex takes its servers as arguments, which all users of the machine can read: their secrets go another way. */
const codexConfig = async (servers: Servers): Promise<PaneMcpConfig> => {
  const folder = await createConfigDir(FOLDER_PREFIX);
  const release = () => removeConfigDir(folder);
  try {
    const safe = await codexServers(servers, folder);
    return { mcpServers: safe.servers, mcpEnv: safe.env, release };
  } catch (error) {
    await release();
    throw error;
  }
};
