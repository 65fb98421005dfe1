import { cp } from 'node:fs/promises';
import { join } from 'node:path';
import type { LocalMcpServer } from '@halvek/adapters/mcp';
import type { Bot } from '@halvek/shared/domain/bot/bot';
import { openSession } from '../../cli/headless/open.ts';
import type { Session } from '../../cli/headless/turn.ts';
import { createConfigDir } from '../../cli/homes/configDir.ts';
import { removeConfigDir } from '../../cli/homes/privateHome.ts';
import { botMcpServers } from '../../cli/paneMcp.ts';
import { BOT_MCP_SERVERS } from '../../mcp/access.ts';
import type { AppState } from '../../state/index.ts';
import type { BotSeams } from '../contract.ts';
import { botSystemPrompt } from '../prompts/systemPrompt.ts';
import { scheduleOfConversation } from '../schedules/find.ts';
import { type ChosenCli, cliChooser } from './chooseCli.ts';
import type { BotToolSurface } from './toolSurface.ts';

export interface BotSession extends ChosenCli {
  cli: Session;
  /** The CLI has ended, and its folder is gone too. */
  closed: Promise<void>;
}

interface StarterOptions {
  state: Pick<AppState, 'bots' | 'models'>;
  toolSurface: BotToolSurface;
  botsServer: (bot: Bot) => LocalMcpServer;
  seams: BotSeams;
}

/** Starts a bot's CLI, in an empty folder of its own. */
export const sessionStarter = ({ state, toolSurface, botsServer, seams }: StarterOptions) => {
  const chooseCli = cliChooser(state.models);

  const attachSkills = async ({ tools }: Bot, folder: string) => {
    for (const id of tools.skills) {
      const source = await seams.skillPath?.(id); // refuses an id that leads elsewhere
      if (!source) continue;
      const copy = cp(source, join(folder, '.evu/skills', id), { recursive: true, verbatimSymlinks: true });
      await copy.catch(() => {}); // a skill that was removed must not silence the bot
    }
  };

  return async (bot: Bot, conversationId: string): Promise<BotSession> => {
    const { model, adapter } = await chooseCli(bot.model);
    const { allowed, denied, servers: extra } = toolSurface(bot);
    const servers = botMcpServers({ bots: botsServer(bot), extra });
    const has = {
      search: bot.tools.web || !denied.includes('WebSearch'),
      web: BOT_MCP_SERVERS.web in extra,
      desktop: BOT_MCP_SERVERS.desktop in extra,
      scheduled: scheduleOfConversation(state.bots, conversationId) !== undefined,
    };
    const cwd = await createConfigDir(`evu-bot-${bot.id.replace(/[^a-z\d-]/gi, '').slice(0, 12)}-`);
    try {
      await attachSkills(bot, cwd);
      const cli = await openSession(adapter, {
        role: 'bot',
        prompt: botSystemPrompt(bot, state.bots.botGuards(), has),
        servers,
        exampleTool: `${BOT_MCP_SERVERS.bots}__bot_directory_search`,
        cwd,
        ownsFolder: true,
        model,
        env: state.models.maestroEnv(),
        allowedTools: allowed,
        deniedTools: denied,
      });
      return { model, adapter, cli, closed: cli.closed.then(() => removeConfigDir(cwd)) };
    } catch (error) {
      await removeConfigDir(cwd);
      throw error;
    }
  };
};
