import type { BotSeams, FindLiveTurn } from '../../bots/contract.ts';
import type { BrowserPaneService } from '../../browser/service.ts';
import { lazy } from '../../common/lazy.ts';
import { currentLanguage } from '../../common/sentences.ts';
import type { McpBridge } from '../../mcp/bridge.ts';
import type { ToolFamily } from '../../mcp/catalog.ts';
import type { AppState } from '../../state/index.ts';
import { webHandlers } from '../../web/handlers.ts';
import { webActTools } from '../../web/tools/acting.ts';
import { webCardTools } from '../../web/tools/cards.ts';
import { loginNews } from '../../web/tools/news.ts';
import { webReadingTools } from '../../web/tools/reading.ts';
import type { Desktop } from '../desktop.ts';
import type { MainWindow } from '../mainWindow.ts';

interface WebOptions {
  state: AppState;
  panes: BrowserPaneService;
  desktop: Desktop | undefined;
  mainWindow: MainWindow;
  bridge: () => McpBridge;
  liveTurn: FindLiveTurn;
  hasDecisions: () => boolean;
  leaveAccount: (accountId: string) => Promise<void>;
}

/** The person's accounts at other sites, bots that use them, and the maestro's decided steps in a browser pane. */
export const wireWeb = ({
  state,
  panes,
  desktop,
  mainWindow,
  bridge,
  liveTurn,
  hasDecisions,
  leaveAccount,
}: WebOptions) => {
  state.web.forgetShortSignIns();
  const expired = state.web.expireOpenWebLoginRequests();
  if (expired > 0) console.info(`[web-sessions] expired ${expired} login request(s) interrupted by a restart`);

  const service = lazy(async () =>
    (await import('../../web/service.ts')).createWebSessionService(state, {
      panes,
      leaveAccount,
      getWindow: mainWindow.get,
      removeProfile: async (profile) => desktop?.removeProfile(profile) ?? false,
    }),
  );
  const pilot = lazy(async () => (await import('../../browser/pilot/pilot.ts')).createBrowserPilot(() => state.ovix));

  /** null while the switch holds a word that is none: bots then answer without the web, and the screen tells why. */
  const guards = () => {
    try {
      return state.web.webSessionGuards();
    } catch {
      return null;
    }
  };

  const host = { port: async () => (await service()).tools, liveTurn, hasDecisions, records: state.web };
  const tools: ToolFamily = (kit) => [
    ...webReadingTools(host),
    ...webActTools(host, kit),
    ...webCardTools(host, state),
  ];
  const seams: BotSeams = {
    news: (turn) => loginNews(state.web, turn),
    webServer(bot) {
      if (!guards()?.enabled) return null;
      const [command, ...args] = bridge().serverCommandForWeb(bot.id);
      return { command: command!, args, env: bridge().serverEnv() };
    },
    webRefusalLine: async (refusal) =>
      (await import('../../web/refusalLine.ts')).webRefusalLine({
        ...refusal,
        locale: currentLanguage(),
        maxAccounts: guards()?.maxAccounts ?? 0,
      }),
  };

  return {
    service,
    tools,
    seams,
    browserPilot: () => (hasDecisions() ? pilot : null),
    handlers: webHandlers(state, service, () => mainWindow.get() !== null),
    stop: () => service.ifMade()?.shutdown(),
  };
};
