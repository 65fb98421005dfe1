/** Which of its CLI's own tools a bot may use, and which servers it gets beside ours. */
import type { McpServerSpec } from '@halvek/adapters/mcp';
import type { Bot, BotToolPolicy } from '@halvek/shared/domain/bot/bot';
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { z } from 'zod';
import { WEB_TOOLS } from '../../cli/headless/plan.ts';
import { DESKTOP_MCP_SERVER, MEDIA_MCP_SERVER, WEB_MCP_SERVER } from '../../mcp/access.ts';
import { BotError } from '../../state/core/errors.ts';

/** A bot reads, searches and calls our tools. It never changes a file or runs a command. */
const BOT_NEVER_TOOLS = ['Write', 'Edit', 'MultiEdit', 'NotebookEdit', 'Bash', 'BashOutput', 'KillShell'];

export type BotToolSurface = (bot: Bot) => {
  allowed: string[];
  denied: string[];
  servers: Record<string, McpServerSpec>;
};

type ServerOf = (bot: Bot) => McpServerSpec | null | undefined;
type BotServers = Record<'webServer' | 'mediaServer' | 'desktopServer', ServerOf>;

const toolsOf = ({ allow, deny, web }: BotToolPolicy) => {
  const offline = web ? [] : WEB_TOOLS.filter((tool) => !allow.includes(tool));
  const denied = [...new Set([...BOT_NEVER_TOOLS, ...deny, ...offline])];
  const wanted = allow.length > 0 && web ? [...allow, ...WEB_TOOLS] : allow;
  return { allowed: [...new Set(wanted)].filter((tool) => !denied.includes(tool)), denied };
};

const defaultSurface =
  ({ webServer, mediaServer, desktopServer }: BotServers): BotToolSurface =>
  (bot) => {
    const web = webServer(bot);
    const media = bot.tools.canGenerateImages && mediaServer(bot);
    const desktop = bot.tools.desktop && desktopServer(bot);
    const servers = {
      ...(web && { [WEB_MCP_SERVER]: web }),
      ...(media && { [MEDIA_MCP_SERVER]: media }),
      ...(desktop && { [DESKTOP_MCP_SERVER]: desktop }),
    };
    return { ...toolsOf(bot.tools), servers };
  };

/** For runs that must never reach the live internet: other servers stand in for it. */
const stubSurface =
  (servers: Record<string, McpServerSpec>, extraAllow: string[]): BotToolSurface =>
  ({ tools }) => {
    const { allowed, denied } = toolsOf(tools);
    return {
      allowed: [...new Set([...allowed, ...extraAllow])],
      denied: [...new Set([...denied, ...WEB_TOOLS])],
      servers: tools.web ? servers : {},
    };
  };

const StubServers = z.record(
  z.string(),
  z.object({
    command: z.string(),
    args: z.array(z.string()).default([]),
    env: z.record(z.string(), z.string()).default({}),
  }),
);

export const misconfigured = (message: string): BotError => new BotError(BOT_ERROR_CODES.UNAVAILABLE, message);

const stubServersFrom = (json: string) => {
  let value: unknown;
  try {
    value = JSON.parse(json);
  } catch (error) {
    throw misconfigured(`EVU_BOTS_STUB_MCP is not valid JSON (${(error as Error).message}).`);
  }
  const { data } = StubServers.safeParse(value);
  if (!data) throw misconfigured('EVU_BOTS_STUB_MCP must be an object of { name: { command, args, env } }.');
  return data;
};

/** A setting that is not understood fails, rather than let a test reach the real world. */
export const toolSurfaceFromEnv = (env: NodeJS.ProcessEnv, servers: BotServers): BotToolSurface => {
  const { EVU_BOTS_TOOL_SURFACE: named = '', EVU_BOTS_STUB_MCP: stubServers, EVU_BOTS_STUB_TOOLS: stubTools } = env;
  const name = named.trim().toLowerCase();
  if (name === 'stub') {
    return stubSurface(stubServers ? stubServersFrom(stubServers) : {}, stubTools?.match(/[^,\s]+/g) ?? []);
  }
  if (!['', 'default', 'real'].includes(name)) {
    throw misconfigured(
      `EVU_BOTS_TOOL_SURFACE="${named}" is not a tool surface. Use "stub" (or unset it for the real one).`,
    );
  }
  if (stubServers || stubTools) {
    throw misconfigured(
      'EVU_BOTS_STUB_MCP / EVU_BOTS_STUB_TOOLS need EVU_BOTS_TOOL_SURFACE=stub; without it the bot would get the REAL tool surface.',
    );
  }
  return defaultSurface(servers);
};
