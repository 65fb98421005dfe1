/** What a pane's program is given beside its own settings: MCP servers, keys, and the login of our own agent CLI. */
import type { CliInfo } from '@halvek/shared/domain/cliInfo';
import type { Pane } from '@halvek/shared/domain/pane';
import type { EvuUsageSummary } from '@halvek/shared/domain/subscriptionUsage';
import { gatewayUrl } from '../../common/endpoints.ts';
import type { EvuAgentHarness } from '../../cli/evuAgent.ts';
import { fetchEvuModelWindows, fetchEvuUsageSummary, type EvuGatewayCredentials } from '../../cli/evuGateway.ts';
import { figmaPaneEnv, materializePaneMcp, paneMcpServers, type PaneMcpConfig } from '../../cli/paneMcp.ts';
import { say } from '../../cli/texts.ts';
import type { AppState } from '../../state/index.ts';

export interface PaneHookServices {
  /** null before the state is made. */
  state: () => AppState | null;
  /** null until the bridge serves the tools. */
  bridge: () => { serverCommandForPane(paneId: string): string[]; serverEnv(): Record<string, string> } | null;
  keychain: { get(): string | null | Promise<string | null> };
  evuHarness: () => Promise<EvuAgentHarness>;
}

export const createPaneHooks = (services: PaneHookServices) => {
  const { state, bridge, evuHarness } = services;

  /** null when the key, the device or the gateway's address is missing. */
  const evuCredentials = async (): Promise<EvuGatewayCredentials | null> => {
    const agentKey = await Promise.try(() => services.keychain.get()).catch(() => null);
    const { deviceId, baseUrl } = state()?.serviceCredentials() ?? {};
    const url = gatewayUrl(baseUrl ?? null);
    return agentKey && deviceId && url ? { agentKey, deviceId, gatewayUrl: url } : null;
  };

  const paneExtraEnv = ({ adapter, missionId }: Pane): Record<string, string> => {
    const current = state();
    if (!current) return {};
    const { openaiApiKey, geminiApiKey } = current.getSettings();
    return {
      ...(adapter === 'codex' && openaiApiKey && { OPENAI_API_KEY: openaiApiKey }),
      ...(adapter === 'gemini' && geminiApiKey && { GEMINI_API_KEY: geminiApiKey }),
      ...(missionId !== null && figmaPaneEnv(current.workspaces.missionFigmaSources(missionId))),
    };
  };

  return {
    evuCredentials,
    evuHarness,
    paneExtraEnv,

    paneMcpConfig: async (pane: Pane): Promise<PaneMcpConfig | undefined> => {
      const { missionId } = pane;
      const server = missionId === null ? null : bridge();
      const [command = '', ...args] = server?.serverCommandForPane(pane.id) ?? [];
      const workspaces = missionId === null ? undefined : state()?.workspaces;
      const { supabase, vercel } = workspaces?.missionIntegrationConnections(missionId!) ?? {
        supabase: [],
        vercel: [],
      };
      const servers = paneMcpServers(pane, {
        ...(server && { board: { command, args, env: server.serverEnv() } }),
        figma: workspaces?.missionFigmaSources(missionId!) ?? [],
        supabase,
        vercel,
      });
      return materializePaneMcp(pane.adapter, servers, { ...process.env, ...paneExtraEnv(pane) });
    },

    evuCliProbe: async (): Promise<Omit<CliInfo, 'adapter'>> => {
      const { installed, version, binPath } = await evuHarness();
      const loggedIn = (await evuCredentials()) !== null;
      return {
        installed,
        version,
        loggedIn,
        needsSetup: !installed || !loggedIn,
        setupHint: !installed ? say('evuNotFound') : loggedIn ? null : say('evuLoggedOut'),
        path: binPath,
        accountLabel: null,
      };
    },

    /** The context windows of the gateway's models. Never fails; an empty answer changes nothing. */
    refreshModelWindows: async (): Promise<void> => {
      const credentials = await evuCredentials();
      if (!credentials) return;
      const windows = await fetchEvuModelWindows(credentials);
      if (Object.keys(windows).length) state()?.models.setModelWindows(windows);
    },

    evuUsageSummary: async (): Promise<EvuUsageSummary | null> => {
      const credentials = await evuCredentials();
      return credentials && fetchEvuUsageSummary(credentials);
    },
  };
};
