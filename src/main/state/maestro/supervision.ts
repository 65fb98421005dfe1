import { MissionUsageSampler, MissionWatchdog, QaRecovery } from '../../maestro/supervision/index.ts';
import type { StateContext } from '../core/context.ts';
import type { MissionUsageSamplerPort, MissionWatchdogPort, QaRecoveryPort } from '../core/ports.ts';

/** What watches over running missions, from the start of the orchestration to the shutdown. */
export interface Supervision {
  watchdog: MissionWatchdogPort;
  qaRecovery: QaRecoveryPort;
  missionUsageSampler: MissionUsageSamplerPort;
}

export const createSupervision = ({ state, now }: StateContext): Supervision => {
  const shared = {
    snapshot: () => state.get(),
    announce: state.announceVoice.bind(state),
    notify: state.notify.bind(state),
    now,
  };
  return {
    watchdog: new MissionWatchdog({
      ...shared,
      pendingPrompt: (paneId) => state.panes.pendingPrompt(paneId),
      openQuestions: (missionId) => state.board.boardOpenQuestions(missionId),
    }),
    qaRecovery: new QaRecovery({
      ...shared,
      gatePanes: (missionId, gate) => state.board.gatePanes(missionId, gate),
      gateLoad: (missionId, gate) => state.board.boardGateLoad(missionId, gate),
      reassign: (...change) => state.board.boardCardRecover(...change),
      inboxPush: (report) => state.inbox.inboxPush(report),
    }),
    missionUsageSampler: new MissionUsageSampler({
      ...shared,
      readSubscriptionUsage: async () => state.usageServiceReader?.() ?? [],
      onSample: (missionId, usage) => state.applyMissionUsageSample(missionId, usage),
    }),
  };
};
