import type { ProviderSubscriptionUsage } from '@halvek/shared/domain/subscriptionUsage';
import type { AppState } from '../state/index.ts';
import { QaRecovery } from './qaRecovery.ts';
import { MissionUsageSampler } from './usageSampler.ts';
import { MissionWatchdog } from './watchdog.ts';

/** Gives the state what watches over running missions. The clocks run from the orchestration's start to the shutdown. */
export const attachSupervision = (
  state: AppState,
  subscriptionUsage: () => ProviderSubscriptionUsage[],
  now = () => performance.now(), // stands still while the machine sleeps, as the agents do
): void => {
  const shared = {
    snapshot: () => state.get(),
    announce: state.announceVoice.bind(state),
    notify: state.notify.bind(state),
    now,
  };
  state.watchdog = new MissionWatchdog({
    ...shared,
    panesOf: (missionId) => state.maestros.news.panesOf(missionId),
    pendingPrompt: (paneId) => state.panes.pendingPrompt(paneId),
    openQuestions: (missionId) => state.board.boardOpenQuestions(missionId),
  });
  state.qaRecovery = new QaRecovery({
    ...shared,
    gatePanes: (missionId, gate) => state.board.gatePanes(missionId, gate),
    gateLoad: (missionId, gate) => state.board.boardGateLoad(missionId, gate),
    reassign: (...change) => state.board.boardCardRecover(...change),
    inboxPush: (report) => state.inbox.inboxPush(report),
    awaitsUser: (card) => state.missions.awaitsUser(card.missionId) || state.missions.cardAwaitsUser(card),
  });
  state.missionUsageSampler = new MissionUsageSampler({
    ...shared,
    now: Date.now, // the samples are stored
    readSubscriptionUsage: async () => subscriptionUsage(),
    onSample: (missionId, usage) => state.applyMissionUsageSample(missionId, usage),
  });
};
