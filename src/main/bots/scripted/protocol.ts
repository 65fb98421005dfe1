/** The steps of a script that really do something: through the same router and tools as a CLI's calls. */
import { BOT_ERROR_CODES } from '@halvek/shared/domain/bot/guards';
import { cutText } from '@halvek/shared/values';
import { objectOf, textOf } from '../../common/jsonFields.ts';
import { type BotMcpServerName, DESKTOP_MCP_SERVER, serverOfTool, WEB_MCP_SERVER } from '../../mcp/access.ts';
import type { McpBridge } from '../../mcp/bridge.ts';
import { BotError } from '../../state/core/errors.ts';
import type { AppState } from '../../state/index.ts';
import type { BotSeams } from '../contract.ts';
import { isOpen } from '../delegation/guards.ts';
import type { BotRouter } from '../delegation/router.ts';
import type { BotTurnEvents, BotTurnRequest } from '../runtime/port.ts';
import { type Captured, refusedCode, resolveWebArgs } from './placeholders.ts';
import type { Step } from './script.ts';

export interface ScriptWiring {
  state: Pick<AppState, 'bots'>;
  bridge: () => Pick<McpBridge, 'tool'>;
  seams: BotSeams;
  router: () => BotRouter;
}

type ProtocolStep = Extract<Step, { kind: 'delegate' | 'complete' | 'web' | 'desktop' }>;

const notFound = (message: string) => new BotError(BOT_ERROR_CODES.NOT_FOUND, message);

const summarizeWebArgs = (args: unknown) => {
  const texts = ['accountId', 'site', 'requestId', 'reason'].flatMap((key) => textOf(objectOf(args)[key]) ?? []);
  return cutText(texts[0] ?? '', 60);
};

/** Plays one such step, and gives what the bot then says; that may be nothing. */
export const offlineProtocol = ({ state, bridge, seams, router }: ScriptWiring) => {
  /** Outlives turns, as a login is asked for in one and confirmed in another. No bot reads another's. */
  const capturedBy = new Map<string, Captured>();

  const resolveScriptBotId = (nameOrId: string) => {
    const plain = (name: string) => name.trim().toLowerCase();
    const bot =
      state.bots.getBot(nameOrId) ?? state.bots.listBots().find(({ name }) => plain(name) === plain(nameOrId));
    if (!bot) throw notFound(`EVU_BOTS_SCRIPT names a peer "${nameOrId}" that no bot matches.`);
    return bot.id;
  };

  const call = async (server: BotMcpServerName, name: string, args: unknown, { bot, signal }: BotTurnRequest) => {
    const tool = bridge().tool(name);
    if (!tool?.bot || serverOfTool(tool) !== server) {
      throw notFound(`"${name}" is not an ${server} tool. The script names a tool that does not exist.`);
    }
    const caller = { caller: 'bot', missionId: null, paneId: null, botId: bot.id, server, signal } as const;
    return objectOf(await tool.handler(await tool.input.parseAsync(args), caller));
  };

  return async (step: ProtocolStep, request: BotTurnRequest, events: BotTurnEvents): Promise<string> => {
    const { bot, context, signal } = request;
    switch (step.kind) {
      case 'delegate': {
        const { kind: _, toBotId: peer, ...asked } = step;
        events.onToolUse('bot_delegate', peer);
        const { id } = router().delegate(context, resolveScriptBotId(peer), asked);
        while (!signal.aborted && isOpen(router().get(context, id))) {
          await router().await(context, [id], 60_000, signal); // no script asks a question back
        }
        const { result, error } = router().get(context, id);
        return result?.summary ?? (error ? `[${peer} could not answer: ${error.message}]` : '');
      }
      case 'complete': {
        const { kind: _, ...answer } = step;
        events.onToolUse('bot_task_complete', cutText(answer.summary, 60));
        if (context.delegationId === null) throw notFound(`${bot.name} ran a "complete" step outside a delegation.`);
        const result = { ...answer, cards: [], checkedAt: null };
        router().finish(context, context.delegationId, () => ({ status: 'completed', result }));
        return '';
      }
      case 'web': {
        const { tool, save = tool } = step;
        const captured: Captured = capturedBy.get(bot.id) ?? new Map();
        const args = resolveWebArgs(bot.name, tool, step.args, captured);
        events.onToolUse(tool, summarizeWebArgs(args));
        const entry = { tool, result: await call(WEB_MCP_SERVER, tool, args, request) };
        capturedBy.set(bot.id, captured.set(tool, entry).set(save, entry));
        const code = refusedCode(entry.result, 'web/unavailable');
        return code ? (seams.webRefusalLine?.({ tool, code }) ?? `[${tool}: ${code}]`) : '';
      }
      case 'desktop': {
        events.onToolUse(step.tool, '');
        const code = refusedCode(await call(DESKTOP_MCP_SERVER, step.tool, step.args, request), 'refused');
        return code ? `[${step.tool}: ${code}]` : '';
      }
    }
  };
};
