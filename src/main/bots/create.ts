/** Makes the service on the runtime that the environment asks for. */
import type { LocalMcpServer } from '@halvek/adapters/mcp';
import type { Bot } from '@halvek/shared/domain/bot/bot';
import type { ImageStore } from '../cli/images/store.ts';
import type { McpBridge } from '../mcp/bridge.ts';
import type { AppState } from '../state/index.ts';
import type { BotSeams } from './contract.ts';
import type { BotRuntimePort } from './runtime/port.ts';
import { BotRuntime } from './runtime/runtime.ts';
import { sessionStarter } from './runtime/startSession.ts';
import { misconfigured, toolSurfaceFromEnv } from './runtime/toolSurface.ts';
import { BotService } from './service.ts';

export interface CreateBotsOptions {
  state: Pick<AppState, 'bots' | 'costs' | 'models' | 'ovix' | 'panes' | 'web'>;
  bridge: () => McpBridge;
  files: ImageStore;
  env: NodeJS.ProcessEnv;
  seams: BotSeams;
}

const FAKE_RUNTIME_NAMES = ['fake', 'stub', 'script'];
const REAL_RUNTIME_NAMES = ['', 'real', 'claude', 'default'];

/** The path of the script to play; null for the real CLIs. A doubtful setting fails, rather than spend money. */
export const scriptFromEnv = (env: NodeJS.ProcessEnv): string | null => {
  const name = env.EVU_BOTS_RUNTIME?.trim() ?? '';
  const script = env.EVU_BOTS_SCRIPT?.trim();
  if (FAKE_RUNTIME_NAMES.includes(name.toLowerCase())) {
    if (script) return script;
    throw misconfigured(`EVU_BOTS_RUNTIME=${name} needs EVU_BOTS_SCRIPT=<file.json>.`);
  }
  if (!REAL_RUNTIME_NAMES.includes(name.toLowerCase())) {
    throw misconfigured(
      `EVU_BOTS_RUNTIME="${name}" is not a bot runtime. Use "fake" with EVU_BOTS_SCRIPT=<file.json>, or unset it for the real one.`,
    );
  }
  if (!script) return null;
  throw misconfigured(
    'EVU_BOTS_SCRIPT needs EVU_BOTS_RUNTIME=fake. Without it the bots would run on the REAL claude CLI and the script would be ignored.',
  );
};

const realRuntime = ({ state, bridge, env, seams }: CreateBotsOptions): BotRuntimePort => {
  const toolSurface = toolSurfaceFromEnv(env, {
    webServer: (bot) => seams.webServer?.(bot),
    mediaServer: ({ id }) => relayOf(bridge(), bridge().serverCommandForMedia(id)),
    desktopServer: (bot) => seams.desktopServer?.(bot),
  });
  const botsServer = ({ id }: { id: string }) => relayOf(bridge(), bridge().serverCommandForBot(id));
  const serversOf = (bot: Bot) => Object.keys(toolSurface(bot).servers);
  return new BotRuntime(state, sessionStarter({ state, toolSurface, botsServer, seams }), serversOf);
};

const relayOf = (bridge: McpBridge, [command = '', ...args]: string[]): LocalMcpServer => {
  return { command, args, env: bridge.serverEnv() };
};

export const createBotService = async (options: CreateBotsOptions): Promise<BotService> => {
  const { state, bridge, files, env, seams } = options;
  const script = scriptFromEnv(env);
  const scripted = async (path: string) => {
    const { loadScriptedRuntime } = await import('./scripted/runtime.ts');
    return loadScriptedRuntime(path, env, { state, bridge, seams, router: () => service.router });
  };
  const runtime = script === null ? realRuntime(options) : await scripted(script);
  const service: BotService = new BotService({ state, runtime, files, seams });
  return service;
};
