import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import { resolveFigmaMcp, resolveSupabaseMcp, resolveVercelMcp } from '../../cli/integrationServers.ts';
import { ClaudeCodeMaestro } from '../../maestro/backends/claudeCode.ts';
import { createMaestroRegistry } from '../../maestro/registry.ts';
import type { McpBridge } from '../../mcp/bridge.ts';
import { MissionChatService } from '../../missionChat/chat.ts';
import type { MaestroPaneService } from '../../panes/echo.ts';
import type { AppState } from '../../state/index.ts';
import { undoUnfinishedMerges } from '../../state/missions/branch.ts';
import { EvidenceWatcher } from '../../supervision/evidence.ts';
import { attachSupervision } from '../../supervision/supervision.ts';
import type { Listen } from '../broadcast.ts';

interface MissionsOptions {
  state: AppState;
  bridge: McpBridge;
  maestroPanes: MaestroPaneService;
  subscriptionUsage: () => ProviderSubscriptionUsage[];
  locale: string;
  listen: Listen;
}

/** The maestros, what watches over their missions, and the chat with them. It looks for the agent programs at once. */
export const wireMissions = ({ state, bridge, maestroPanes, subscriptionUsage, locale, listen }: MissionsOptions) => {
  attachSupervision(state, subscriptionUsage);
  state.integrationMcp = { resolveFigmaMcp, resolveSupabaseMcp, resolveVercelMcp };
  state.attachOrchestration(createMaestroRegistry(new ClaudeCodeMaestro()), bridge, maestroPanes, locale);

  const evidence = new EvidenceWatcher({
    snapshot: () => state.get(),
    attach: (...file) => state.board.boardCardAttach(...file),
    attachToMission: (...file) => state.board.missionAttach(...file),
    note: (cardId, note, actor) => state.board.boardCardUpdate(cardId, { note }, actor),
  });
  const stopHearing = listen('evidence watcher', (channel) => {
    if (channel === 'state:patch') evidence.sync();
  });
  evidence.sync();

  const chat = new MissionChatService(state);
  listen('mission chat', (channel, payload) => chat.handleBroadcast(channel, payload));
  state.attachMaestroSay((missionId, text) => chat.appendMaestroSay(missionId, text));
  state.attachUserSay((...said) => chat.appendUserSay(...said));

  const stop = () => {
    stopHearing();
    evidence.stop();
  };
  return { chat, start: () => undoUnfinishedMerges(state.get()), stop };
};
