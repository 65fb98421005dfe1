import type { HalvekInterpretInput } from '@halvek/shared/ipc/halvek';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { VoiceAnnouncement } from '@halvek/shared/ipc/records';
import { CommandExchange } from '../../assistant/agent/commands.ts';
import { projectFileTools } from '../../assistant/agent/projectFiles.ts';
import { assistantHandlers } from '../../assistant/handlers.ts';
import { lazy } from '../../common/lazy.ts';
import type { McpBridge } from '../../mcp/bridge.ts';
import type { HalvekPaneService } from '../../panes/echo.ts';
import type { AppState } from '../../state/index.ts';
import type { Listen } from '../broadcast.ts';
import type { MainWindow } from '../mainWindow.ts';
import { serviceCredentialsOf } from './decisions.ts';

interface AssistantOptions {
  state: AppState;
  panes: HalvekPaneService;
  bridge: () => McpBridge;
  broadcast: Broadcast;
  listen: Listen;
  mainWindow: MainWindow;
}

/** Each service of the assistant comes with its first request; the state ends the two that run. */
export const wireAssistant = ({ state, panes, bridge, broadcast, listen, mainWindow }: AssistantOptions) => {
  const getSettings = () => state.getSettings();
  const commands = new CommandExchange(state, broadcast);
  listen('assistant', (channel, payload) => {
    if (channel !== 'voice:announce') return;
    const { text, missionId } = payload as VoiceAnnouncement;
    commands.heardMission(text, state.missions.awaitsUser(missionId));
  });

  const agent = lazy(async () => {
    const { HalvekAgentService } = await import('../../assistant/agent/service.ts');
    return new HalvekAgentService(state, { panes, broadcast, bridge: bridge(), commands });
  });
  const live = lazy(async () => {
    const { HalvekRealtimeService } = await import('../../assistant/live/service.ts');
    const service = new HalvekRealtimeService({
      getSettings,
      push: (event) => broadcast('halvek:realtimeEvent', event),
      executeCommands: (given, proposer) => commands.executeCommands(given, proposer),
      hear: (words, before) => commands.hear(words, before),
      async askAgent({ transcript, context }) {
        const { activeWorkspaceId } = state.get();
        const hasMoved = activeWorkspaceId !== context.activeWorkspaceId; // since the conversation began
        const now = hasMoved ? { ...context, activeWorkspaceId, activeMissionId: null } : context;
        return (await agent()).ask({ transcript, context: now });
      },
    });
    state.attachHalvekRealtime(service);
    // The page that held the microphone is gone.
    for (const event of ['loaded', 'crashed', 'closed'] as const) mainWindow.on(event, () => service.stop());
    return service;
  });

  const interpret = async (input: HalvekInterpretInput, evaded: string | null) => {
    const service = await import('../../assistant/interpret/service.ts');
    return service.interpret(input, getSettings(), serviceCredentialsOf(state), evaded);
  };
  return {
    handlers: assistantHandlers({ interpret, agent, live, commands }),
    /** For the agent's tool. */
    commands: {
      executeCommands: (given: unknown[]) => commands.executeCommands(given, 'agent', agent.ifMade()?.workspaceId),
    },
    tools: projectFileTools(() => agent.ifMade()?.folderToRead ?? null),
    stop: () => commands.shutdown(),
  };
};
