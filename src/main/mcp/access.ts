/** Which caller may list and call which tool. */
import { fail, type ToolCallContext, type ToolDefinition } from './tool.ts';

/** The servers of a bot session. Each is a relay of its own, so that a bot's switches decide what it gets. */
export const BOT_MCP_SERVERS = {
  bots: 'evu-bots',
  web: 'evu-web',
  media: 'evu-media',
  desktop: 'evu-desktop',
} as const;
export type BotMcpServerName = (typeof BOT_MCP_SERVERS)[keyof typeof BOT_MCP_SERVERS];
export const {
  bots: BOTS_MCP_SERVER,
  web: WEB_MCP_SERVER,
  media: MEDIA_MCP_SERVER,
  desktop: DESKTOP_MCP_SERVER,
} = BOT_MCP_SERVERS;

type Caller = Pick<ToolCallContext, 'caller' | 'paneId' | 'server'>;
type Access = Pick<ToolDefinition, 'callers' | 'halvek' | 'bot' | 'server'>;

export const isBotMcpServerName = (value: string): value is BotMcpServerName =>
  Object.values<string>(BOT_MCP_SERVERS).includes(value);
export const isHalvekCaller = (context: Pick<Caller, 'caller'>): boolean => context.caller === 'halvek';
export const isBotCaller = (context: Pick<Caller, 'caller'>): boolean => context.caller === 'bot';
export const serverOfTool = (tool: Pick<Access, 'server'>): BotMcpServerName => tool.server ?? BOTS_MCP_SERVER;
export const serverOfCaller = (context: Pick<Caller, 'server'>): BotMcpServerName => context.server ?? BOTS_MCP_SERVER;

export const allowedFor = (tool: Access, context: Caller): boolean => {
  if (isBotCaller(context)) return tool.bot === true && serverOfTool(tool) === serverOfCaller(context);
  if (tool.callers === 'bot') return false;
  if (isHalvekCaller(context)) return tool.halvek === true;
  if (tool.callers === 'halvek') return false;
  if (tool.callers === 'pilot') return context.paneId !== null;
  return context.paneId === null || tool.callers === 'both';
};

/** What a caller is told that may not call the tool. */
export const accessRefusal = (tool: Access & { name: string }, context: Caller) => {
  const name = `Tool "${tool.name}"`;
  if (isBotCaller(context)) {
    return fail('BOT_DENIED', `${name} is not available on the "${serverOfCaller(context)}" server of a bot session.`);
  }
  if (tool.callers === 'bot') return fail('BOT_ONLY', `${name} is reserved for bot sessions.`);
  if (isHalvekCaller(context)) {
    return fail(
      'HALVEK_DENIED',
      `${name} is not available to the Halvek assistant. Use halvek_execute for app actions.`,
    );
  }
  if (tool.callers === 'halvek') return fail('HALVEK_ONLY', `${name} is reserved for the Halvek assistant.`);
  if (tool.callers === 'pilot') {
    return fail(
      'EXECUTOR_ONLY',
      `${name} is reserved for executor panes — the maestro reads reports with mission_inbox.`,
    );
  }
  return fail('MAESTRO_ONLY', `${name} is not available to executor panes — only the maestro can call it.`);
};
