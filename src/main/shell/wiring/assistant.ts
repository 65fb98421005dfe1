import type { ChannelName, Handlers } from '@halvek/shared/ipc/channels/index';
import type { Broadcast } from '@halvek/shared/ipc/pushes';
import type { Window } from '../../../runtime/window.ts';
import { CommandExchange } from '../../assistant/agent/commands.ts';
import { lazy } from '../../common/lazy.ts';
import type { McpBridge } from '../../mcp/bridge.ts';
import type { HalvekPaneService } from '../../panes/echo.ts';
import type { AppState } from '../../state/index.ts';
import type { MainWindow } from '../mainWindow.ts';
import { serviceCredentialsOf } from './decisions.ts';

interface AssistantOptions {
  state: AppState;
  panes: HalvekPaneService;
  bridge: () => McpBridge;
  broadcast: Broadcast;
  mainWindow: MainWindow;
}

const DONE = { ok: true } as const;

/** Dictation, narration and the assistant. Each service comes with its first request; the state ends the two that run. */
export const wireAssistant = ({ state, panes, bridge, broadcast, mainWindow }: AssistantOptions) => {
  const getSettings = () => state.getSettings();
  const credentials = () => serviceCredentialsOf(state);
  const commands = new CommandExchange(broadcast);

  const voice = lazy(async () => new (await import('../../voice/service.ts')).VoiceService(getSettings, credentials));
  const agent = lazy(async () => {
    const { HalvekAgentService } = await import('../../assistant/agent/service.ts');
    return new HalvekAgentService(state, { panes, broadcast, bridge: bridge() });
  });
  const live = lazy(async () => {
    const { HalvekRealtimeService } = await import('../../assistant/live/service.ts');
    const service = new HalvekRealtimeService({
      getSettings,
      push: (event) => broadcast('halvek:realtimeEvent', event),
      executeCommands: (given) => commands.executeCommands(given),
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

  const handlers = {
    'voice:status': () => ({ hasBackend: credentials() !== null }),
    'voice:transcribe': async ({ data, mimeType, purpose }) => (await voice()).transcribe(data, mimeType, purpose),
    'voice:synthesize': async ({ text }) => (await voice()).synthesize(text),
    'halvek:interpret': async (input) =>
      (await import('../../assistant/interpret/service.ts')).interpret(input, getSettings(), credentials()),
    'halvek:ask': async (question) => (await agent()).ask(question),
    'halvek:commandResult': (result) => {
      commands.commandResult(result);
      return DONE;
    },
    'halvek:agentStop': async () => {
      (await agent.ifAsked())?.stop();
      return DONE;
    },
    'halvek:realtimeStart': async (input) => (await live()).start(input),
    'halvek:realtimeAudio': ({ data }) => {
      live.ifMade()?.audio(data);
      return DONE;
    },
    'halvek:realtimeStop': async () => {
      (await live.ifAsked())?.stop();
      return DONE;
    },
  } satisfies Handlers<Extract<ChannelName, `${'voice' | 'halvek'}:${string}`>, Window>;

  return {
    handlers,
    commands,
    transcribe: async (data: string, mimeType: string) => (await voice()).transcribe(data, mimeType),
    stop: () => commands.shutdown(),
  };
};
